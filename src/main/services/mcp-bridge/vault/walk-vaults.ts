/**
 * Pages through several vaults with one cursor that names a vault and an offset in it. The walk
 * starts there, asks each vault for as many items as still fit, and stops once the page is full or
 * the vaults run out. An answer without nextCursor is the last.
 */
export interface VaultPage<Item> {
  readonly items: readonly Item[];
  readonly hasMore: boolean;
}

export interface VaultWalk<Item> {
  readonly vaultIds: readonly string[];
  /** "<vault>:<offset>": where the page begins. */
  readonly cursor?: string | undefined;
  readonly limit: number;
  /** Gives nothing for a vault that can't be read. */
  readonly read: (vaultId: string, room: number, offset: number) => Promise<VaultPage<Item> | undefined>;
}

/** Fills a page from one vault after the other. */
export async function walkVaults<Item>({ vaultIds, cursor, limit, read }: VaultWalk<Item>) {
  const start = readCursor(cursor, vaultIds);
  const items: Item[] = [];
  for (const [index, vaultId] of vaultIds.entries()) {
    const room = limit - items.length;
    if (index < start.index) continue;
    const offset = index === start.index ? start.offset : 0;
    const page = await read(vaultId, room, offset);
    if (!page) continue;
    items.push(...page.items);
    // Counts on a page with more to come having filled its room: with 2 of 5 items taken, vault
    // "b" is read from 0 with room 3, and the cursor is "b:3".
    if (page.hasMore) return { items, nextCursor: `${vaultId}:${offset + room}` };
    const next = vaultIds[index + 1];
    if (items.length >= limit) return { items, ...(next && { nextCursor: `${next}:0` }) };
  }
  return { items };
}

function readCursor(cursor: string | undefined, vaultIds: readonly string[]) {
  const [vaultId = "", offset] = cursor?.split(":") ?? [];
  // An unknown vault gives -1, raised to 0.
  return {
    index: Math.max(vaultIds.indexOf(vaultId), 0),
    offset: Math.max(Number.parseInt(offset ?? "", 10) || 0, 0),
  };
}
