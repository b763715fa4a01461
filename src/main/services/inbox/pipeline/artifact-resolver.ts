import { basename } from "node:path";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { UnpackedExport, UnpackTask } from "../archives/unpack-export.ts";
import type { FileContent } from "../ledger/candidate-ledger.ts";
import type { InboxArtifact, InboxDetection } from "./inbox-artifact.ts";

export interface ArtifactResolverParts {
  readonly stagingRoot: string;
  readonly detect: (path: string) => Promise<InboxDetection>;
  readonly unpack: (task: UnpackTask) => Promise<UnpackedExport>;
  readonly signal: AbortSignal;
}

export type Resolution =
  | { readonly artifact: InboxArtifact }
  /** It can't be imported, however often it is tried. */
  | { readonly unsupported: string }
  /** It can be tried again. */
  | { readonly obstacle: string };

const logger = OTelLoggerFactory.getLogger("kestrune.features.inbox.pipeline");

/** Finds out what imports a file, and unpacks archives. */
export class ArtifactResolver {
  readonly #parts: ArtifactResolverParts;

  constructor(parts: ArtifactResolverParts) {
    this.#parts = parts;
  }

  /** Fails only when it is aborted. */
  async resolve(content: FileContent): Promise<Resolution> {
    const detection = await this.#detect(content.artifactPath);
    switch (detection.kind) {
      case "unsupported":
        return { unsupported: detection.reason };
      case "file":
        return {
          artifact: {
            plugin: detection.plugin,
            source: { type: "file", path: detection.path },
            artifactName: basename(detection.path),
          },
        };
      case "archive":
        return this.#unpack(content, detection);
    }
  }

  async #detect(artifactPath: string): Promise<InboxDetection> {
    const { detect, signal } = this.#parts;
    const detection = await detect(artifactPath).catch(
      (error: unknown): InboxDetection => ({
        kind: "unsupported",
        reason: `detection error: ${messageOf(error)}`,
      }),
    );
    signal.throwIfAborted();
    return detection;
  }

  async #unpack(
    { artifactPath, contentSha256 }: FileContent,
    { plugin, zipPath }: { readonly plugin: string; readonly zipPath: string },
  ): Promise<Resolution> {
    const { signal, stagingRoot, unpack } = this.#parts;
    try {
      const unpacked = await unpack({ zipPath, contentSha256, stagingRoot, plugin });
      if ("source" in unpacked) {
        const { source, account } = unpacked;
        const artifact = { plugin, source, archivePath: zipPath, artifactName: basename(zipPath) };
        return { artifact: { ...artifact, ...(account !== undefined && { account }) } };
      }
      if ("obstacle" in unpacked) return unpacked;
      return { unsupported: `archive extraction failed: ${unpacked.refusal}` };
    } catch (error) {
      signal.throwIfAborted();
      const reason = `unexpected extraction error: ${messageOf(error)}`;
      const details = { artifactPath, contentSha256, error: reason };
      logger.error("Inbox pipeline: non-ZipExtractionError during extract", details);
      return { unsupported: reason };
    }
  }
}
