/*
 * Turns the source of an import into one description: what to read, how many bytes it has, its
 * type and, if it is small, its content. `execute` picks the method by the kind of source, and
 * each returns the same shape, which is then provided as `extraction` metadata. Progress is told
 * along the way, and each method checks for cancellation before it starts its work. A reparse run
 * gets an empty description without a look at the source.
 */
import { extname } from "node:path";
import type { ImportSource } from "../../../../../shared/imports/import-input.ts";
import type { FileTree } from "../../../filesystem/worker/file-tree.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { mimeTypeOfExtension } from "../shared/known-file-types.ts";
import type { ContextPipelineStage } from "./context-pipeline-stage.ts";

/**
 * Picks the member of the `ImportSource` union with the given `type`, so each method below accepts
 * just its own kind of source.
 */
type SourceOf<Type extends ImportSource["type"]> = Extract<ImportSource, { readonly type: Type }>;

/** What an import reads from. */
export interface ExtractionMetadata {
  /**
   * The source itself for one or several files, the resolved tree for a folder, and null for data
   * in memory and for reparse runs.
   */
  readonly files: SourceOf<"file"> | SourceOf<"files"> | FileTree | null;
  readonly totalBytes: number;
  /** The content of a small file or of data in memory, until the plugin has run. */
  rawData: string | Uint8Array | null;
  /** A MIME type, or "multiple", "directory" or "reparse". */
  readonly fileType: string;
}

const MAX_BYTES_IN_MEMORY = 50 * 1024 * 1024;

/** Describes the source of an import. Only a single small file is read; larger sources are left to the plugin. */
export class ExtractionStage implements ContextPipelineStage {
  readonly name = "extraction";
  readonly requiresTables = [];
  readonly requiresMetadata = [];
  readonly providesMetadata = "extraction";

  async execute(context: PipelineContext): Promise<void> {
    const { logger, refs } = context;
    // Has to come before the source is used: its file may be gone by now, and the blocks are
    // parsed anew without it.
    if (refs.isReparseMode) {
      logger.info("Reparse mode: skipping extraction stage");
      context.emitProgress(100, "Reparse mode - skipping extraction");
      const nothing: ExtractionMetadata = { files: null, totalBytes: 0, rawData: null, fileType: "reparse" };
      context.provide(this.providesMetadata, nothing);
      return;
    }
    const { source } = context.input;
    logger.info("Starting extraction stage", { source: source.type });
    context.emitProgress(0, "Analyzing import source");
    context.provide(this.providesMetadata, await this.#extract(source, context));
  }

  #extract(source: ImportSource, context: PipelineContext): Promise<ExtractionMetadata> {
    switch (source.type) {
      case "file":
        return this.extractFile(source, context);
      case "files":
        return this.extractFiles(source, context);
      case "directory":
        return this.extractDirectory(source, context);
      // After the three cases above, the compiler has narrowed the source to data in memory. A
      // further kind in the union would no longer fit `extractData` and show up here as a type
      // error.
      default:
        return this.extractData(source, context);
    }
  }

  async extractFile(source: SourceOf<"file">, context: PipelineContext): Promise<ExtractionMetadata> {
    const { fsApi, logger } = context;
    context.cancellationToken.throwIfCancelled();
    // Measured on disk, as the size stated in the source may be out of date. Unlike in
    // `extractFiles`, a missing file makes the import fail here.
    const { size } = await fsApi.stat(source.path);
    // `extname` keeps the dot and the case, so `notes.JSON` gives `.JSON`, which becomes `json`
    // for the lookup. Unknown extensions count as plain bytes.
    const fileType =
      mimeTypeOfExtension(extname(source.path).slice(1).toLowerCase()) ?? "application/octet-stream";
    logger.info("Extracting file", { path: source.path, size, type: fileType });
    context.emitProgress(50, `Reading ${source.name}`);
    // JSON is text although its MIME type doesn't begin with `text/`. The other types are read as
    // a buffer, since decoding them as text could damage their bytes.
    const isText = fileType.startsWith("text/") || fileType === "application/json";
    let rawData: ExtractionMetadata["rawData"] = null;
    // A file of exactly 50 MiB is no longer read. `rawData` then stays null, while the size and
    // type are still provided.
    if (size < MAX_BYTES_IN_MEMORY) {
      rawData = await (isText ? fsApi.readFile(source.path) : fsApi.readFileBuffer(source.path));
    }
    context.emitProgress(100, "Extraction complete");
    return { files: source, totalBytes: size, rawData, fileType };
  }

  async extractFiles(source: SourceOf<"files">, context: PipelineContext): Promise<ExtractionMetadata> {
    const { files } = source;
    context.cancellationToken.throwIfCancelled();
    context.logger.info("Extracting multiple files", {
      count: files.length,
      files: files.map(({ name }) => name),
    });
    context.emitProgress(25, `Processing ${files.length} files`);
    let totalBytes = 0;
    for (const file of files) {
      // One unreadable file doesn't end the import. Its stated size stands in, or 0 if there is
      // none, so the total may be an estimate: 3 bytes measured and 40 stated make 43.
      try {
        totalBytes += (await context.fsApi.stat(file.path)).size;
      } catch (error) {
        context.logger.warn(`Could not stat file: ${file.name}`, { error });
        totalBytes += file.size ?? 0;
      }
    }
    context.emitProgress(100, `Ready to process ${files.length} files`);
    return { files: source, totalBytes, rawData: null, fileType: "multiple" };
  }

  async extractDirectory(
    source: SourceOf<"directory">,
    context: PipelineContext,
  ): Promise<ExtractionMetadata> {
    const { path, recursive = true, includePatterns, excludePatterns } = source;
    context.cancellationToken.throwIfCancelled();
    context.logger.info("Resolving directory tree", { path, recursive });
    context.emitProgress(25, "Scanning directory");
    // The patterns are passed on only if they are set, so the options have no keys with undefined
    // values. The tree also brings the total size, and no file is measured here one by one.
    const tree = await context.fsApi.resolveFileTree(path, {
      recursive,
      ...(includePatterns && { includePatterns }),
      ...(excludePatterns && { excludePatterns }),
    });
    const { totalFiles, totalSize } = tree;
    context.logger.info("Directory resolved", { totalFiles, totalSize });
    context.emitProgress(100, `Found ${totalFiles} files`);
    return { files: tree, totalBytes: totalSize, rawData: null, fileType: "directory" };
  }

  async extractData(source: SourceOf<"data">, context: PipelineContext): Promise<ExtractionMetadata> {
    const { data, sourceId } = source;
    context.cancellationToken.throwIfCancelled();
    // Logs the shape of the data, not its content.
    context.logger.info("Extracting in-memory data", {
      sourceId,
      dataType: Array.isArray(data) ? "array" : "object",
    });
    context.emitProgress(50, "Processing in-memory data");
    const rawData = JSON.stringify(data);
    // Counts UTF-8 bytes, as for files. The length of the string would be too small for text
    // beyond ASCII: `["é"]` has 5 characters but 6 bytes.
    const totalBytes = Buffer.byteLength(rawData);
    context.logger.info("Data extraction complete", { totalBytes });
    context.emitProgress(100, "Data ready for transformation");
    return { files: null, totalBytes, rawData, fileType: "application/json" };
  }
}
