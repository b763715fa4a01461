/*
 * Fills `source_blocks` for one export in a fixed order. The selection is normalized and checked,
 * the blocks are copied within one read transaction, and after it contents of files are added,
 * stored files listed and trees measured. Each of these steps needs the rows of those before it.
 * Whole datastores, selections and the writing of projects are copied in different ways, but each
 * way gives back just the number of copied blocks, which ends up in the metadata
 * `sourceSelection`.
 */
import { APPLE_NOTES } from "../../../../../shared/datasources/sources/apple-notes.ts";
import { FILESYSTEM } from "../../../../../shared/datasources/sources/filesystem.ts";
import { SINGLE_FILE_FORMATS } from "../../../../../shared/exports/export-format.ts";
import { inTransaction } from "../../agent/memory/copies/in-transaction.ts";
import type { ExportPipelineStage } from "../pipeline/export-pipeline-stage.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import type { SourceSelectionMetadata } from "../pipeline/stage-metadata.ts";
import { type NormalizedExportSelection, normalizeExportSelection } from "./normalize-export-selection.ts";
import { SelectedBlocks } from "./selected-blocks.ts";
import { listStoredFiles } from "./stored-files.ts";
import { type ExportedDatastore, VaultBlocks } from "./vault-blocks.ts";

/**
 * Copying a datastore climbs to the first of these. The second is reported when files are listed
 * and trees measured too.
 */
const COPIED_PERCENT = 30;
const COMPLETE_PERCENT = 35;

/** Copies the blocks that are to be exported out of the vault, so that all later stages see the same ones. */
export class SourceSelectionStage implements ExportPipelineStage {
  readonly name = "source-selection";
  readonly requiresTables = [];
  readonly providesTable = "source_blocks";
  readonly requiresMetadata = [];
  readonly providesMetadata = "sourceSelection";
  readonly parallelizable = false;

  async execute(context: ExportStageContext): Promise<void> {
    // This comes before the transaction, so a selection that can't be used fails without the vault
    // being read.
    const selection = normalizeExportSelection(context.input.selection);
    if (selection.requiresQueryResolution) {
      throw new Error(
        "Export search-results selection requires concrete results before source selection can materialize blocks.",
      );
    }
    // Whatever is imported or deleted meanwhile, the blocks belong to one moment.
    const copied = await inTransaction(context.vaultDb.db, "read", () => copyBlocks(context, selection));
    // `datastore` only serves the steps below and is split off here, so that it doesn't get into
    // the metadata.
    const { datastore, ...selected } = copied;
    // That can take long, and a vault that is being read grows with each change.
    const added = bringsFiles(context, datastore) ? await addContents(context, datastore.id) : 0;
    // Has to follow `addContents`, or files named by the blocks added there would be missing from
    // the list.
    listStoredFiles(context.tempDb);
    // With 40 copied blocks and 3 added ones this is 43. The number of roots and the depth are
    // still 0 here, and stay so for an empty export, which isn't measured.
    const blocks = { ...selected, totalBlocks: selected.totalBlocks + added };
    context.provide(
      "sourceSelection",
      blocks.totalBlocks === 0 ? blocks : await measureTrees(context, blocks),
    );
    context.emitProgress(COMPLETE_PERCENT, "Source selection complete");
  }
}

interface CopiedBlocks extends SourceSelectionMetadata {
  readonly datastore: ExportedDatastore;
}

async function copyBlocks(
  context: ExportStageContext,
  selection: NormalizedExportSelection,
): Promise<CopiedBlocks> {
  const { input, logger, vaultDb } = context;
  const { datastoreId } = input;
  const { type: selectionType } = selection;
  logger.info("Loading blocks from vault", { datastoreId, selectionType });
  // Uses the connection on which the transaction was opened, so that its queries see the same
  // moment.
  const vault = new VaultBlocks(vaultDb.db);
  const datastore = vault.findDatastore(datastoreId);
  // One that is being deleted ends here as well, as `findDatastore` doesn't return it.
  if (!datastore) throw new Error(`Datastore not found: ${datastoreId}`);
  const { sourceFormat } = datastore;
  const nothing = { datastore, totalBlocks: 0, rootCount: 0, maxTreeDepth: 0, sourceFormat, datastoreId };

  const totalBlocks = vault.count(datastore.id);
  logger.info(`Found ${totalBlocks} blocks in datastore`, { totalBlocks, selectionType });
  // Also keeps `copyDatastore` from dividing by 0 for its percentage. A selection goes on even
  // when the datastore is empty, so that picked blocks that are missing still get their warning or
  // error.
  if (selectionType === "datastore" && totalBlocks === 0) return nothing;
  const copied =
    selectionType === "datastore"
      ? await copyDatastore(context, { ...datastore, totalBlocks })
      : await copySelection(context, vault, datastore, selection);
  return { ...nothing, totalBlocks: copied };
}

/** They can be a thousand times as large as the texts, and whoever has an older schedule was told of none. */
function bringsFiles(
  { input, targetFormat }: ExportStageContext,
  { sourceFormat }: ExportedDatastore,
): boolean {
  // Only a schedule is held back by a missing `documentPer`. Other callers without it do get the
  // files.
  const isOfOldSchedule = input.caller.type === "scheduler" && input.options.documentPer === undefined;
  return sourceFormat === FILESYSTEM.id && !SINGLE_FILE_FORMATS.has(targetFormat) && !isOfOldSchedule;
}

async function copyDatastore(
  context: ExportStageContext,
  { id, sourceFormat, isOfProject, totalBlocks }: ExportedDatastore & { readonly totalBlocks: number },
): Promise<number> {
  if (isOfProject) return copyWriting(context, id);
  let copied = 0;
  await context.tempDb.copyDatastore({
    vaultPath: context.executionContext.dbPath,
    datastore: id,
    opens: whatToOpen(context, sourceFormat),
    // `blocks` is the total so far, not what was added since the last call, so the last call
    // leaves the result. 500 of 2000 blocks give round(0.25 * 30) = 8 percent, and the minimum
    // holds the value at 30 should more arrive than were counted.
    onCopied: (blocks) => {
      copied = blocks;
      const percent = Math.min(COPIED_PERCENT, Math.round((blocks / totalBlocks) * COPIED_PERCENT));
      context.emitProgress(percent, `Loaded ${blocks}/${totalBlocks} blocks`);
    },
  });
  return copied;
}

async function copySelection(
  context: ExportStageContext,
  vault: VaultBlocks,
  datastore: ExportedDatastore,
  selection: NormalizedExportSelection,
): Promise<number> {
  const { tempDb, logger } = context;
  const { type: selectionType, blockIds = [] } = selection;
  // Without a source format the answer is never "notes": a selection from Apple notes has its
  // folders opened only if `documentPer` is "entry".
  const opens = whatToOpen(context, undefined);
  const selected = new SelectedBlocks(vault, datastore.id, context);
  const chosen = selected.find({
    ...selection,
    blockIds,
    keepsFolders: opens === "all" && !datastore.isOfProject,
  });
  // Returns before anything is copied, so the progress of 30 percent isn't reported for an empty
  // selection.
  if (chosen.blocks.length === 0) {
    logger.info("Selection resolved to zero source blocks", { selectionType });
    return 0;
  }
  if (datastore.isOfProject) {
    // Only the ids go on to the writing of a project. `opens` plays no part there, which is why
    // `keepsFolders` is false for it.
    return copyWriting(context, datastore.id, new Set(chosen.blocks.map(({ _id }) => _id)));
  }
  let copied = 0;
  await tempDb.copyDatastore({
    vaultPath: context.executionContext.dbPath,
    datastore: datastore.id,
    chosen,
    opens,
    onCopied: (blocks) => {
      copied = blocks;
    },
  });
  // The first number includes contents that came along, the second counts only the ids of the
  // selection. Three picks of which two are skipped give 1/3, while one note with its contents can
  // give more than it asked for.
  context.emitProgress(COPIED_PERCENT, `Loaded ${copied}/${blockIds.length} selected blocks`);
  const details = { requested: blockIds.length, materialized: copied, selectionType };
  logger.info("Selected source blocks loaded", details);
  return copied;
}

/**
 * Without `chosen` it stands for the whole datastore.
 */
async function copyWriting(
  context: ExportStageContext,
  datastore: number,
  chosen?: ReadonlySet<number>,
): Promise<number> {
  // Few exports need a parser.
  const { copyDocuments } = await import("./copy-documents.ts");
  return copyDocuments(context, datastore, chosen);
}

/**
 * Gives back how many blocks it added, for `execute` to put on top of the copied ones.
 */
async function addContents(context: ExportStageContext, datastore: number): Promise<number> {
  const { addFilesInPlace } = await import("./add-files-in-place.ts");
  return addFilesInPlace(context, datastore);
}

/** Nobody wants all notes of a folder in one document. A table tells the folders by itself. */
function whatToOpen(
  { input, targetFormat }: ExportStageContext,
  sourceFormat: string | undefined,
): "notes" | "all" | undefined {
  // The order decides: a format with a single file opens nothing, even if `documentPer` is
  // "entry", and "entry" in turn goes before what Apple notes would get.
  if (SINGLE_FILE_FORMATS.has(targetFormat)) return undefined;
  if (input.options.documentPer === "entry") return "all";
  return sourceFormat === APPLE_NOTES.id ? "notes" : undefined;
}

async function measureTrees(
  { tempDb, logger, input }: ExportStageContext,
  copied: SourceSelectionMetadata,
): Promise<SourceSelectionMetadata> {
  // Replaces the zeros that `copyBlocks` put in. Two blocks of which one contains the other give 1
  // root and a depth of 1, a block alone has the depth 0.
  const metadata = {
    ...copied,
    rootCount: tempDb.countRoots(),
    maxTreeDepth: await tempDb.getMaxTreeDepth(),
  };
  const { datastoreId: _, ...details } = metadata;
  logger.info("Source selection complete", {
    ...details,
    selectionType: input.selection?.type ?? "datastore",
  });
  return metadata;
}
