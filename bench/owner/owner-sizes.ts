/** What the two owners have whom the measurements compare. The demo's three customers are among the chats. */
export const ownerSizes = {
  small: { chats: 50, products: 50, documents: 20, tasks: 3 },
  large: { chats: 5000, products: 2000, documents: 3000, tasks: 300 },
};
export type OwnerSize = keyof typeof ownerSizes;
