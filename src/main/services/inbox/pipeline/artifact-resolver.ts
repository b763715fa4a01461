import { copyFile, mkdir } from "node:fs/promises";
import { basename, join, parse } from "node:path";
import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { stagingFolderOf } from "../archives/staging-folder.ts";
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
        return { artifact: await this.#takeFile(content, detection) };
      case "archive":
        return this.#unpack(content, detection);
    }
  }

  async #takeFile(
    { contentSha256 }: FileContent,
    { plugin, path }: Extract<InboxDetection, { readonly kind: "file" }>,
  ): Promise<InboxArtifact> {
    const artifactName = basename(path);
    const importer = IMPORTABLE_DATASOURCES.find(({ id }) => id === plugin)?.importer;
    if (importer?.supportsDirectory !== true) {
      return { plugin, source: { type: "file", path }, artifactName };
    }
    // Its importer reads only folders, and that of the inbox holds other things as well.
    const folder = join(stagingFolderOf(this.#parts.stagingRoot, contentSha256), parse(path).name);
    await mkdir(folder, { recursive: true });
    await copyFile(path, join(folder, artifactName));
    return { plugin, source: { type: "directory", path: folder }, archivePath: path, artifactName };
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
    { plugin, zipPath, member, leftOut }: Extract<InboxDetection, { readonly kind: "archive" }>,
  ): Promise<Resolution> {
    const { signal, stagingRoot, unpack } = this.#parts;
    try {
      const unpacked = await unpack({ zipPath, member, contentSha256, stagingRoot, plugin });
      if ("source" in unpacked) {
        const { source, account } = unpacked;
        // As if somebody had dropped it, so that the next one finds its source.
        const archivePath = join(zipPath, member ?? "");
        const artifact = { plugin, source, archivePath, artifactName: basename(zipPath) };
        return {
          artifact: { ...artifact, ...(account !== undefined && { account }), ...(leftOut && { leftOut }) },
        };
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
