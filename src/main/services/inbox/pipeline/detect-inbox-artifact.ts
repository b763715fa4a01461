import { stat } from "node:fs/promises";
import { extname } from "node:path";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { SniffedZip } from "../../../features/import-v2/archives/sniff-zip.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { InboxDetection } from "./inbox-artifact.ts";

/** The endings that only one importer reads. */
const PLUGIN_OF_EXTENSION: Readonly<Record<string, string>> = {
  ".docx": "word",
  ".edn": "roam-research",
  ".enex": "evernote",
  ".ics": "ics-calendar",
  ".markdown": "markdown",
  ".mbox": "mbox",
  ".md": "markdown",
  ".msgpack": "roam-research",
  ".pdf": "pdf",
  ".pst": "outlook-pst",
  ".vcf": "vcf-contacts",
};

const logger = OTelLoggerFactory.getLogger("kestrune.features.inbox.detection");

export class EmptySnifferInputError extends Error {
  constructor() {
    super("the archive is empty");
    this.name = "EmptySnifferInputError";
  }
}

export type SniffZip = (zipPath: string) => Promise<SniffedZip | "empty" | null>;

/** Finds the importer for a file, by its name or, for an archive, by what is in it. */
export async function detectInboxArtifact(path: string, sniffZip: SniffZip): Promise<InboxDetection> {
  try {
    if ((await stat(path)).isDirectory()) return refuse("directory drops are not supported");
  } catch (error) {
    return refuse(`cannot stat artifact: ${messageOf(error)}`);
  }
  const extension = extname(path).toLowerCase();
  const plugin = PLUGIN_OF_EXTENSION[extension];
  if (plugin) return { kind: "file", plugin, path };
  if (extension === ".json") {
    return refuse("a bare .json is an incomplete export; drop the full export .zip instead");
  }
  if (extension === ".zip") return detectArchive(path, sniffZip);
  return refuse(`unsupported extension "${extension || "(none)"}"`);
}

async function detectArchive(zipPath: string, sniffZip: SniffZip): Promise<InboxDetection> {
  try {
    const sniffed = await sniffZip(zipPath);
    if (sniffed === "empty") throw new EmptySnifferInputError();
    if (!sniffed) return refuse("the archive is no export that is known here");
    if ("refusal" in sniffed) return refuse(sniffed.refusal);
    return { kind: "archive", plugin: sniffed.pluginId, zipPath };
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
