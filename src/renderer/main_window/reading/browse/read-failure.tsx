import { Problem } from "../../problems/problem.tsx";
import type { RowId } from "./paged-rows.ts";
import type { RowTree } from "./row-tree.ts";

/** Over a list of which only a part could be read. */
export function ReadFailure<Row extends { readonly _id: RowId }>({ tree }: { tree: RowTree<Row> }) {
  if (tree.error === undefined) return null;
  return (
    <div className="absolute inset-x-3 bottom-3 z-20 mx-auto max-w-md rounded-lg bg-surface-0 shadow-floating">
      <Problem what="Some rows could not be read." error={tree.error} onRetry={() => tree.retry()} />
    </div>
  );
}
