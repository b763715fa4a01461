import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import type { FootnoteDefinition } from "../pipeline/stage-metadata.ts";
import type { TransformedTreeRow } from "../working-database/rows.ts";

/** A root block with all that is below it, in order. It can be a whole archive, so its rows pass only once. */
export interface ExportedTree {
  readonly root: TransformedTreeRow;
  /** The root first. */
  readonly rows: Iterable<TransformedTreeRow>;
  readonly footnotes: readonly FootnoteDefinition[];
}

/** What stands for the block in the document. */
export function textOf({ transformed_content, content }: TransformedTreeRow): string {
  return transformed_content ?? content;
}

export interface ReadTree<Result> {
  readonly result: Result;
  readonly blockCount: number;
}

/** Nothing comes back for a root that is gone. Nothing can be written to the working database meanwhile. */
export function readTree<Result>(
  context: ExportStageContext,
  rootId: number,
  use: (tree: ExportedTree) => Result,
): ReadTree<Result> | undefined {
  const rows = context.tempDb.iterateTreeWithTransformations(rootId);
  try {
    const first = rows.next();
    if (first.done) {
      context.logger.warn(`Empty tree for root ${rootId}`, { rootId });
      return undefined;
    }
    const root = first.value;
    let blockCount = 1;
    function* count() {
      yield root;
      for (const row of rows) {
        blockCount++;
        yield row;
      }
    }
    const footnotes = context.require("contentAssembly").footnoteDefinitions.get(rootId) ?? [];
    const result = use({ root, rows: count(), footnotes });
    return { result, blockCount };
  } finally {
    rows.return?.();
  }
}
