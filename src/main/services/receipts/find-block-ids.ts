const BLOCK_ID_MEMBER = /block_?ids?$/i;

/** The ids of the vault's blocks that a tool's result names, each once. */
export function findBlockIds(result: unknown): number[] {
  const ids = new Set<number>();
  const visited = new Set<unknown>();
  const visit = (value: unknown, namesBlocks: boolean) => {
    if (namesBlocks && Number.isInteger(value)) ids.add(value as number);
    if (typeof value !== "object" || value === null || visited.has(value)) return;
    visited.add(value);
    for (const [name, member] of Object.entries(value)) {
      visit(member, Array.isArray(value) ? namesBlocks : BLOCK_ID_MEMBER.test(name));
    }
  };
  visit(result, false);
  return [...ids];
}
