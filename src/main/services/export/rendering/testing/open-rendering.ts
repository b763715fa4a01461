import type { ExportInput } from "../../pipeline/export-input.ts";
import { listStoredFiles } from "../../selection/stored-files.ts";
import { DATASTORE, openExport } from "../../testing/open-export.ts";
import { createDefaultTransformerRegistry } from "../../transform/create-default-transformer-registry.ts";
import type { TransformationRow } from "../../working-database/rows.ts";

export interface TestBlock {
  readonly id: number;
  readonly container?: number;
  readonly content: string;
  readonly source_uid?: string;
  readonly metadata?: object;
  readonly annotations_marks?: string;
  /** As a rule wrote it. */
  readonly written?: Partial<TransformationRow>;
}

/** An export in which these blocks are selected and written in the target format. */
export async function openRendering(
  blocks: readonly TestBlock[],
  input: Partial<ExportInput> = {},
  sourceFormat = "notes",
) {
  const { context, progress } = await openExport(input);
  const { tempDb } = context;
  const nothing = { annotations_text: null, annotations_blocks: null };
  await tempDb.insertSourceBlocksBatch(
    blocks.map(
      ({ id, container = null, content, metadata, annotations_marks = null, source_uid = `uid-${id}` }) => ({
        _id: id,
        source_uid,
        content,
        container,
        sequence: 0,
        ...nothing,
        annotations_marks,
        metadata: metadata ? JSON.stringify(metadata) : null,
        ctime: null,
        mtime: null,
      }),
    ),
  );
  await tempDb.computeTreeMetadata();
  listStoredFiles(tempDb);
  const { targetFormat } = context;
  Object.assign(context, {
    services: { transformRegistry: createDefaultTransformerRegistry([targetFormat]) },
  });
  await tempDb.insertTransformationsBatch(
    blocks.map(({ id, content, written }) => ({
      block_id: id,
      rule_id: "passthrough",
      rule_type: "annotation",
      created_at: 0,
      original_content: content,
      transformed_content: content,
      lossiness_level: "LOSSLESS",
      lossiness_score: 0,
      reversible: true,
      reversibility_level: "PERFECT",
      ...written,
    })),
  );
  const rootCount = blocks.filter(({ container }) => container === undefined).length;
  const selection = { totalBlocks: blocks.length, rootCount, maxTreeDepth: 0 };
  context.provide("sourceSelection", { ...selection, sourceFormat, datastoreId: DATASTORE });
  context.provide("contentAssembly", {
    assembledBlocks: blocks.length,
    footnoteDefinitions: new Map(),
    footnoteCount: 0,
  });
  return { context, tempDb, progress };
}
