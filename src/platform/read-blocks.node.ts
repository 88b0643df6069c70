/**
 * Memory for what connections read.
 *
 * Fresh memory for every piece costs several times as much as all the rest of a large download, and the process keeps
 * most of it for good. So each connection reads into blocks, and a block is used again once all that was lent of it has
 * been given back. Whoever keeps a piece just never gives it back.
 */
export class ReadBlocks {
  #block = openBlock(FIRST_BLOCK);

  /** Where the next read may put its bytes. */
  room(): Uint8Array {
    const full = this.#block;
    if (full.memory.length - full.used >= SMALLEST_READ) return full.memory.subarray(full.used);
    this.#block = spares.pop() ?? openBlock(BLOCK);
    this.#block.before = full;
    // A connection may bring nothing but heads, of which nothing is ever lent.
    if (full.before) full.before.before = null;
    return this.#block.memory;
  }

  /** The first `size` bytes of that room, now that they were read. */
  take(size: number): Uint8Array {
    const { memory, used } = this.#block;
    this.#block.used += size;
    return memory.subarray(used, used + size);
  }
}

/** Somebody gets a piece of a body. What lies between the pieces, such as their lengths, is never lent. */
export function lend(piece: Uint8Array): void {
  const block = blocks.get(piece.buffer);
  if (!block) return;
  block.lent += piece.length;
  let { before } = block;
  block.before = null;
  while (before) {
    const earlier: Block | null = before.before;
    before.before = null;
    before.isRead = true;
    keepIfUnused(before);
    before = earlier;
  }
}

/** Gives a piece back; it must not be looked at any more. */
export function giveBack(piece: Uint8Array): void {
  const block = blocks.get(piece.buffer);
  if (!block) return;
  block.lent -= piece.length;
  keepIfUnused(block);
}

const SMALLEST_READ = 64 * 1024;
/** Most connections never need more. */
const FIRST_BLOCK = SMALLEST_READ;
const BLOCK = 1024 * 1024;
const MOST_SPARES = 8;

interface Block {
  readonly memory: Uint8Array;
  used: number;
  lent: number;
  /** Nothing more will be lent of it. */
  isRead: boolean;
  /** That of the connection before it: it has been read as soon as something of this one is lent. */
  before: Block | null;
}

const blocks = new WeakMap<ArrayBufferLike, Block>();
const spares: Block[] = [];

function openBlock(size: number): Block {
  const block = { memory: Buffer.allocUnsafeSlow(size), used: 0, lent: 0, isRead: false, before: null };
  blocks.set(block.memory.buffer, block);
  return block;
}

function keepIfUnused(block: Block): void {
  if (!block.isRead || block.lent > 0 || block.memory.length < BLOCK || spares.length >= MOST_SPARES) return;
  block.used = 0;
  block.isRead = false;
  spares.push(block);
}
