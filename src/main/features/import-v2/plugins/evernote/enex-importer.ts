/*
 * Imports export files as a stream: notes become blocks that are written page by page, attachments
 * are registered in batches, and each file ends with its data source, messages and analysis.
 * `importFile` drives the parser and passes each note to `#importNote`, which converts it through
 * `#process`. Pages, blockifier and statistics are shared by all files, so calls of `importFile`
 * must not overlap. A note that cannot be converted is reported and skipped, while cancellation
 * and disk failures end the import of the file.
 */
import { join } from "node:path";
import { EVERNOTE } from "../../../../../../shared/datasources/sources/evernote.ts";
import { Pages, RECOMMENDED_BATCH_SIZE } from "../../../../libs/pages.ts";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { reportFailedEntry } from "../../shared/report-failed-entry.ts";
import { createResourceReference } from "../../shared/vocabulary/create-resource-reference.ts";
import { EnexNotesAnalyzer } from "./analysis/analyze-enex-notes.ts";
import type { EnexNote } from "./enex/enex-note.ts";
import { forEachNote } from "./enex/for-each-note.ts";
import type { ParseError } from "./enex/parse-error.ts";
import { parseEnexStream, type StreamingProgress } from "./enex/streaming-enex-parser.ts";
import { EnexBlockifier } from "./enml/blocks/enex-blockifier.ts";
import { describeDamage, ExportErrors } from "./export-errors.ts";
import { processEnexNote } from "./notes/process-enex-note.ts";
import { ValidationLog } from "./validation-log.ts";

export interface EnexFile {
  readonly path: string;
  /** That of its copy. */
  readonly name: string;
  readonly notebook: string;
  /** Its place among those of the import. */
  readonly index: number;
  readonly count: number;
}

/** What was read of all files. */
export interface ParserStats {
  successfulNotes: number;
  /** Whose markup was broken. */
  recoveredNotes: number;
  totalResources: number;
  /** Places that show an attachment which the export lacks. */
  missingAttachments: number;
  totalTasks: number;
  completedTasks: number;
}

/**
 * Resolves to a number that is added to `blocksWritten`.
 */
type WriteBlocks = (blocks: readonly PluginBlockOutput[]) => Promise<number>;

/** Brings exports into the temporary database, one after the other. Of their notes nothing but counts stays in memory. */
export class EnexImporter {
  blocksWritten = 0;
  readonly stats: ParserStats = {
    successfulNotes: 0,
    recoveredNotes: 0,
    totalResources: 0,
    missingAttachments: 0,
    totalTasks: 0,
    completedTasks: 0,
  };
  readonly #outputDir: string;
  readonly #context: PluginContext;
  readonly #writeBlocks: WriteBlocks;
  readonly #blockifier: EnexBlockifier;
  /**
   * Holds blocks until a page is full. What remains is written at the end of each file.
   */
  readonly #pages = new Pages<PluginBlockOutput>();

  /** `chosenFiles` are the names of all that will be imported. */
  constructor(
    outputDir: string,
    chosenFiles: readonly string[],
    context: PluginContext,
    writeBlocks: WriteBlocks,
  ) {
    this.#outputDir = outputDir;
    this.#context = context;
    this.#writeBlocks = writeBlocks;
    const { knownBlocks, earlierSource } = context;
    const areCopies = earlierSource?.isCopy === true;
    this.#blockifier = new EnexBlockifier({ outputDir, knownBlocks, chosenFiles, areCopies });
  }

  /**
   * Reads one file to its end, then writes what is still held back. The closing steps run only if
   * reading succeeded, so a file that was broken off gets no data source and no analysis.
   */
  async importFile(file: EnexFile): Promise<void> {
    const { fsApi, tempDb, cancellationToken } = this.#context;
    fsApi.validateReadable(file.path);
    const errors = new ExportErrors();
    const validation = new ValidationLog(tempDb, file.index);
    const analyzer = new EnexNotesAnalyzer();
    // Each file has a directory named after its index, which keeps attachments of different
    // exports apart.
    const stream = parseEnexStream(fsApi.toPhysicalPath(file.path), {
      resourceDir: join(this.#outputDir, String(file.index)),
      errorCollector: errors,
      // An attachment can be larger than all notes. What is thrown here ends the reading.
      onProgress: (progress) => {
        cancellationToken.throwIfCancelled();
        errors.throwDiskFailure();
        this.#showProgress(file, progress);
      },
    });
    const { attributes, stats } = await forEachNote(stream, async (note) => {
      // The analyzer comes second because it needs the note as `processEnexNote` leaves it. It
      // also receives notes that failed to convert, so its total can exceed `successfulNotes`.
      await validation.add(await this.#importNote(note, file), note.data.title);
      analyzer.add(note);
    });
    // Checks once more, as a cancellation or disk failure may have come after the last progress
    // report. Without this, an incomplete file would be recorded as read.
    cancellationToken.throwIfCancelled();
    errors.throwDiskFailure();
    this.blocksWritten += await this.#writeBlocks(this.#pages.end());
    // Registers the attachments gathered since the last full batch.
    await this.#storeAttachments(file);
    const dataSource = this.#blockifier.getResourceWriter().getProcessedDataSource(file.path);
    await tempDb.insertDataSources([{ importFileIndex: file.index, dataSource }]);
    // Messages about the file as a whole must be added before `finish`, which counts those in
    // `validation`.
    await validation.add([...errors.getErrors(), ...errors.getWarnings()]);
    const fileName = fsApi.basename(file.path);
    const facts = { fileName, fileSizeBytes: stats.bytesProcessed };
    await tempDb.insertSourceAnalysis(analyzer.finish(attributes, facts, validation));
    // Only errors lead to this report. Warnings alone stay in the validation log.
    if (errors.hasErrors()) this.#reportDamage(fileName, errors.getErrors());
  }

  /** Answers what is wrong with its markup. */
  async #importNote(note: EnexNote, file: EnexFile): Promise<ParseError[]> {
    this.#context.cancellationToken.throwIfCancelled();
    const processed = this.#process(note, file);
    // A failed note has already been reported by `#process`; it adds no messages here and leaves
    // the statistics alone.
    if (!processed) return [];
    const { resourceStats, taskStats, outcome, errors, warnings, blocks } = processed;
    this.stats.successfulNotes += 1;
    if (outcome !== "clean") this.stats.recoveredNotes += 1;
    this.stats.missingAttachments += resourceStats.unresolved.length;
    this.stats.totalTasks += taskStats.total;
    this.stats.completedTasks += taskStats.completed;
    for (const block of blocks) {
      const page = this.#pages.add(block);
      if (page) this.blocksWritten += await this.#writeBlocks(page);
    }
    const { resourceCount } = this.#blockifier.getStatistics();
    // Registers attachments in the middle of a file, so that their references do not pile up in a
    // large export.
    if (resourceCount >= RECOMMENDED_BATCH_SIZE) await this.#storeAttachments(file);
    return [...errors, ...warnings];
  }

  /**
   * Catches errors of these two calls only, so one bad note does not end the import. Errors in
   * writing blocks or attachments arise outside and are not taken for a bad note.
   */
  #process(note: EnexNote, { name: sourceFile, notebook }: EnexFile) {
    try {
      const processed = processEnexNote(note);
      return { ...processed, blocks: this.#blockifier.processNote(note, { sourceFile, notebook }) };
    } catch (error) {
      reportFailedEntry(EVERNOTE, { uid: undefined, name: note.data.title, error }, this.#context);
      // Its name comes from what it says.
      this.#context.reportUnread({ rootsFrom: "" });
      return undefined;
    }
  }

  /** One that is shown again later is named again. */
  async #storeAttachments({ index: importFileIndex }: EnexFile): Promise<void> {
    // The list is complete before the reset below, which comes after the insertion.
    // `totalResources` therefore counts registered references, and an attachment named in two
    // batches counts twice.
    const resources = this.#blockifier
      .getAttachmentReferences()
      .map((attachment) => ({
        importFileIndex,
        reference: createResourceReference(attachment.sourcePath, attachment.referencedBy, attachment),
      }));
    await this.#context.tempDb.insertResources(resources);
    this.stats.totalResources += resources.length;
    this.#blockifier.getResourceWriter().reset();
  }

  /** Notes that were there before may stand where nothing could be read. */
  #reportDamage(fileName: string, errors: readonly ParseError[]): void {
    // Both functions are called detached from the context, so they must not rely on `this`.
    const { pushWarning, reportUnread } = this.#context;
    pushWarning({ code: "ENEX_DAMAGED", message: describeDamage(fileName, errors), leftOut: { parts: 1 } });
    reportUnread({ rootsFrom: "" });
  }

  #showProgress({ index, count }: EnexFile, { bytesRead, totalBytes }: StreamingProgress): void {
    // Each file has an equal share, whatever its size, and `index` counts from 0. The second of
    // two files, half read, gives 100 * (1 + 0.5) / 2 = 75.
    const percent = (100 * (index + bytesRead / totalBytes)) / count;
    // The number of notes runs on over all files, as `stats` is never reset.
    this.#context.emitProgress(percent, `Read ${this.stats.successfulNotes} notes`);
  }
}
