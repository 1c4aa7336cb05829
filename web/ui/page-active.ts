import { createContext } from 'react';

/** Whether what stands here can be seen: false on every page that is kept but hidden. */
export const PageActiveContext = createContext(true);
