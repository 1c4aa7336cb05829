import type { BinaryNode } from 'baileys';

/** A piece of what the two sides say to each other. */
export function node(
  tag: string,
  attrs: BinaryNode['attrs'] = {},
  content?: BinaryNode['content'],
): BinaryNode {
  return { tag, attrs, ...(content !== undefined && { content }) };
}
