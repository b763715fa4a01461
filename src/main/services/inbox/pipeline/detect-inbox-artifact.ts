import { stat } from "node:fs/promises";
import { basename, extname } from "node:path";
import type { ImportableDatasource } from "../../../../../shared/datasources/datasource-descriptor.ts";
import { IMPORTABLE_DATASOURCES } from "../../../../../shared/datasources/datasources.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { SniffedZip } from "../../../features/import-v2/archives/sniff-zip.ts";
import { isOfType } from "../../../features/import-v2/recognition/is-of-type.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { InboxDetection } from "./inbox-artifact.ts";

/** Files that may be a part of an export, or hold several. */
const UNTELLING_TYPES = ["json", "zip"];
/** Only their content tells who reads them. */
const DOUBTFUL_EXTENSIONS = [".csv", ".txt"];

/** Where a folder can be an export as well, its main file alone is only a part of it. */
function readsWholeFiles({ importer: { supportsDirectory, guide } }: ImportableDatasource): boolean {
  const { mainFile } = guide;
  if (supportsDirectory === false) return !mainFile?.isInUse;
  return supportsDirectory === "both" && (!mainFile || mainFile.isWhole === true);
}

/** The types that only one importer reads. The longest come first. */
const TYPES: readonly { readonly type: string; readonly plugin: string }[] = IMPORTABLE_DATASOURCES.filter(
  readsWholeFiles,
)
  .flatMap(({ id, importer }) => importer.supportedTypes.map((type) => ({ type, plugin: id })))
  .filter(({ type }) => !UNTELLING_TYPES.includes(type))
  .filter(({ type }, _, all) => all.filter((other) => other.type === type).length === 1)
  .toSorted((one, other) => other.type.length - one.type.length);

const logger = OTelLoggerFactory.getLogger("kestrune.features.inbox.detection");

export class EmptySnifferInputError extends Error {
  constructor() {
    super("the archive is empty");
    this.name = "EmptySnifferInputError";
  }
}

/** Look into files, in threads of their own. */
export interface InboxSniffers {
  readonly sniffZip: (zipPath: string) => Promise<SniffedZip | "empty" | null>;
  readonly findImporterOf: (path: string) => Promise<SniffedZip | null>;
}

/** Finds the importer for a file, by its name or, where that tells too little, by what is in it. */
export async function detectInboxArtifact(
  path: string,
  { sniffZip, findImporterOf }: InboxSniffers,
): Promise<InboxDetection> {
  try {
    if ((await stat(path)).isDirectory()) return refuse("directory drops are not supported");
  } catch (error) {
    return refuse(`cannot stat artifact: ${messageOf(error)}`);
  }
  const name = basename(path).toLowerCase();
  // A name that begins with its only dot has no ending.
  const known = TYPES.find(({ type }) => name !== `.${type}` && isOfType(name, [type]));
  if (known) return { kind: "file", plugin: known.plugin, path };
  const extension = extname(name);
  if (extension === ".json") {
    return refuse("a bare .json is an incomplete export; drop the full export .zip instead");
  }
  if (extension === ".zip") return detectArchive(path, sniffZip);
  const found = DOUBTFUL_EXTENSIONS.includes(extension) ? await findImporterOf(path) : null;
  if (found && "pluginId" in found) return { kind: "file", plugin: found.pluginId, path };
  return refuse(`unsupported extension "${extension || "(none)"}"`);
}

async function detectArchive(zipPath: string, sniffZip: InboxSniffers["sniffZip"]): Promise<InboxDetection> {
  try {
    const sniffed = await sniffZip(zipPath);
    if (sniffed === "empty") throw new EmptySnifferInputError();
    if (!sniffed) return refuse("the archive is no export that is known here");
    if ("refusal" in sniffed) return refuse(sniffed.refusal);
    const { pluginId: plugin, member, leftOut } = sniffed;
    return { kind: "archive", plugin, zipPath, ...(member && { member }), ...(leftOut && { leftOut }) };
  } catch (error) {
    return mapSnifferError(error);
  }
}

export function mapSnifferError(error: unknown): InboxDetection {
  const message = messageOf(error);
  if (error instanceof EmptySnifferInputError) {
    logger.warn("Inbox detection: empty sniffer input", { error: message });
    return refuse(message);
  }
  logger.warn("Inbox detection: sniffer error", { error: message });
  return refuse(`detection error: ${message}`);
}

const refuse = (reason: string): InboxDetection => ({ kind: "unsupported", reason });
