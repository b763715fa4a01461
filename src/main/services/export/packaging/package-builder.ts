/*
 * Brings the rendered files with one ending to a destination, and reports their names and total
 * size. `build` first tries to move the folder as a whole and goes file by file when that is not
 * possible. A subclass supplies just the ending and the log texts.
 */
import type { StageLogger } from "../../../features/import-v2/framework/stage-logger.ts";
import type { WorkerFsApi } from "../../../filesystem/worker/worker-fs-api.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { ExportError } from "../pipeline/export-error.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";
import type { DeliveredFiles } from "../pipeline/stage-metadata.ts";
import type { Destination } from "./destination.ts";
import { RenderedFiles } from "./rendered-files.ts";

export interface PackageRequest {
  /** Where the rendered files lie. */
  readonly sourceDir: string;
  readonly destination: Destination;
  readonly fsApi: WorkerFsApi;
  readonly renderedFiles: readonly string[];
  /** Of all of them together. */
  readonly renderedBytes: number;
  readonly logger: StageLogger;
  readonly cancellationToken: ExportStageContext["cancellationToken"];
}

interface PackagedKind {
  readonly format: string;
  readonly extension: string;
  readonly noneText: string;
  readonly skipText: string;
  readonly someFailedText: string;
  readonly assembledText: string;
}

/** Moves the rendered files of one kind into a package. What can't be moved is left out. */
export abstract class PackageBuilder {
  readonly #kind: PackagedKind;

  constructor(kind: PackagedKind) {
    this.#kind = kind;
  }

  get format(): string {
    return this.#kind.format;
  }

  async build(request: PackageRequest): Promise<DeliveredFiles> {
    const { fsApi, logger, destination, renderedFiles, renderedBytes, sourceDir } = request;
    const { extension, noneText, assembledText } = this.#kind;
    const wanted = renderedFiles.filter((name) => name.endsWith(extension));
    if (wanted.length === 0) {
      logger.info(noneText, { sourceDir });
      return { files: [], totalSizeBytes: 0 };
    }
    const rendered = new RenderedFiles(fsApi, sourceDir, destination);
    // After a move in one go no file is measured: the size is the sum that came with the request.
    const delivered = rendered.moveFolder(wanted)
      ? { files: wanted, totalSizeBytes: renderedBytes }
      : this.#moveFiles(rendered, wanted, request);
    const { files, totalSizeBytes } = delivered;
    logger.info(assembledText, { fileCount: files.length, totalSizeBytes });
    return delivered;
  }

  #moveFiles(
    rendered: RenderedFiles,
    wanted: readonly string[],
    { logger, cancellationToken }: PackageRequest,
  ): DeliveredFiles {
    const { skipText, someFailedText } = this.#kind;
    const files: string[] = [];
    let totalSizeBytes = 0;
    for (const fileName of wanted) {
      // Stands outside the `try`, so that a cancellation ends the loop instead of being logged as
      // a skipped file.
      cancellationToken.throwIfCancelled();
      try {
        // A move that throws changes neither the sum nor the list, so both cover the same files.
        totalSizeBytes += rendered.move(fileName);
        files.push(fileName);
      } catch (error) {
        // `Destination.giveUpIfLost` throws such an error when no other file would arrive either,
        // so going on would be useless.
        if (error instanceof ExportError) throw error;
        logger.warn(skipText, { fileName, error: messageOf(error) });
      }
    }
    // With 3 wanted and 2 moved, 1 has failed. Even when all fail the result is an empty list, not
    // an error, so the caller has to look at it.
    const failed = wanted.length - files.length;
    if (failed > 0) logger.warn(someFailedText, { failed, succeeded: files.length });
    return { files, totalSizeBytes };
  }
}
