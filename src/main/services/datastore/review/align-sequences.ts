/** So many items are the same in both sequences, after so many that only one of them has. */
export interface AlignedRun {
  readonly removed: number;
  readonly added: number;
  readonly same: number;
}

/**
 * Finds the fewest items to take out and put in that lead from one sequence to the other (by E. W. Myers). Nothing when
 * there are more than `mostEdits`: the work grows with their square.
 */
export function alignSequences<Item>(
  old: readonly Item[],
  fresh: readonly Item[],
  mostEdits: number,
): readonly AlignedRun[] | undefined {
  const limit = Math.min(mostEdits, old.length + fresh.length);
  const furthest = new Int32Array(2 * limit + 3);
  const trace: Int32Array[] = [];
  for (let edits = 0; edits <= limit; edits += 1) {
    trace.push(furthest.slice(limit + 1 - edits - 1, limit + 1 + edits + 2));
    for (let diagonal = -edits; diagonal <= edits; diagonal += 2) {
      const at = limit + 1 + diagonal;
      const isAddition = diagonal === -edits || (diagonal !== edits && furthest[at - 1]! < furthest[at + 1]!);
      let x = isAddition ? furthest[at + 1]! : furthest[at - 1]! + 1;
      while (x < old.length && x - diagonal < fresh.length && old[x] === fresh[x - diagonal]) x += 1;
      furthest[at] = x;
      if (x >= old.length && x - diagonal >= fresh.length) return retrace(trace, old.length, fresh.length);
    }
  }
  return undefined;
}

/** Each step of the trace holds how far the diagonals from `-edits - 1` to `edits + 1` had come before it. */
function retrace(trace: readonly Int32Array[], oldLength: number, freshLength: number): AlignedRun[] {
  const runs: AlignedRun[] = [];
  let x = oldLength;
  let y = freshLength;
  for (let edits = trace.length - 1; edits >= 0; edits -= 1) {
    const furthest = (diagonal: number) => trace[edits]![diagonal + edits + 1]!;
    const diagonal = x - y;
    const isAddition =
      diagonal === -edits || (diagonal !== edits && furthest(diagonal - 1) < furthest(diagonal + 1));
    const startX = edits === 0 ? 0 : isAddition ? furthest(diagonal + 1) : furthest(diagonal - 1) + 1;
    runs.push({
      removed: edits > 0 && !isAddition ? 1 : 0,
      added: edits > 0 && isAddition ? 1 : 0,
      same: x - startX,
    });
    const startY = startX - diagonal;
    x = edits > 0 && !isAddition ? startX - 1 : startX;
    y = edits > 0 && isAddition ? startY - 1 : startY;
  }
  return joinRuns(runs.reverse());
}

function joinRuns(runs: readonly AlignedRun[]): AlignedRun[] {
  const joined: AlignedRun[] = [];
  for (const run of runs) {
    const last = joined.at(-1);
    if (last?.same === 0) {
      joined[joined.length - 1] = {
        removed: last.removed + run.removed,
        added: last.added + run.added,
        same: run.same,
      };
    } else joined.push(run);
  }
  return joined;
}
