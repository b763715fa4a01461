/*
 * Turns a selection into the rows it stands for, by walking down from the outermost picked rows,
 * or from the top when all is selected. Each row's own pick overrides what it inherits from the
 * folder around it.
 */
import type { AllPicked, Picked, RowsBelow } from "./selection.ts";

/** Reads what the picked rows of such a list stand for, in its order, but for what was taken out of them. */
export async function readSelected<Row extends { readonly _id: number | string }>(
  below: RowsBelow<Row>,
  picked: AllPicked<Row>,
  isAll: boolean,
  most = Number.POSITIVE_INFINITY,
): Promise<readonly Row[]> {
  const selected: Row[] = [];
  // The ids of all folders around a pick. An unselected folder is read only if it is among them,
  // as something inside may be selected again.
  const aroundPicked = new Set([...picked.values()].flatMap(({ above }) => above));
  const add = async (row: Row, isSelected: boolean) => {
    if (below.countOf(row) === undefined) {
      if (isSelected) selected.push(row);
    } else if (isSelected || aroundPicked.has(row._id)) await addBelow(row, isSelected);
  };
  const addBelow = async (row: Row | undefined, isSelected: boolean) => {
    for await (const inner of below.read(row)) {
      if (selected.length >= most) return;
      await add(inner, picked.get(inner._id)?.isSelected ?? isSelected);
    }
  };
  if (isAll) await addBelow(undefined, true);
  else for (const { row, isSelected } of findOutermost(picked)) await add(row, isSelected);
  return selected.slice(0, most);
}

/**
 * A pick inside another picked row is left out here, since the walk from the outer one reaches it;
 * starting from both would read it twice.
 */
const findOutermost = <Row>(picked: AllPicked<Row>): readonly Picked<Row>[] =>
  [...picked.values()]
    .filter(({ above }) => !above.some((id) => picked.has(id)))
    .sort((one, other) => one.index - other.index);
