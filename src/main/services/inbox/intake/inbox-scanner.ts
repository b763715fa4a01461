import type { Dirent } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { mapConcurrently } from "../../../libs/map-concurrently.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { wait } from "../../../libs/wait.ts";
import type { FileIdentity } from "../ledger/candidate-ledger.ts";
import { identifyFile, isUnchanged } from "../ledger/identify-file.ts";
import type { InboxPipeline } from "../pipeline/inbox-pipeline.ts";
import { isUnfinishedDownload } from "./unfinished-downloads.ts";

/** For so long a file must stay the same before it counts as written. */
export const INBOX_STABILITY_MS = 2000;

const SAMPLED_AT_ONCE = 32;

const logger = OTelLoggerFactory.getLogger("kestrune.features.inbox.scanner");

/** Finds what was put into the inbox while nobody watched it, or without the system's telling of it. */
export class InboxScanner {
  readonly #pipeline: Pick<InboxPipeline, "process" | "leaveOutSeen">;
  readonly #wait: (ms: number) => Promise<void>;
  readonly #stabilityWaitMs: number;

  constructor(
    pipeline: Pick<InboxPipeline, "process" | "leaveOutSeen">,
    waitFor: (ms: number) => Promise<void> = wait,
    stabilityWaitMs: number = INBOX_STABILITY_MS,
  ) {
    this.#pipeline = pipeline;
    this.#wait = waitFor;
    this.#stabilityWaitMs = stabilityWaitMs;
  }

  /** Ends once all new files are with the pipeline, where each waits for its turn. */
  async scan(folderPath: string): Promise<void> {
    const paths = await listFiles(folderPath);
    if (!paths) return;
    const unseen = await this.#pipeline.leaveOutSeen(await takeSamples(paths));
    const stable = await this.#leaveOutUnstable(unseen);
    for (const { artifactPath } of stable) void this.#pipeline.process(artifactPath);
    logger.debug("Inbox scanner: catch-up scan complete", { folderPath, handed: stable.length });
  }

  /** One wait does for all of them. */
  async #leaveOutUnstable(files: readonly FileIdentity[]): Promise<FileIdentity[]> {
    if (files.length === 0) return [];
    await this.#wait(this.#stabilityWaitMs);
    const now = await takeSamples(files.map(({ artifactPath }) => artifactPath));
    const samples = new Map(now.map((file) => [file.artifactPath, file]));
    return files.filter((file) => {
      const { artifactPath } = file;
      const isStable = isUnchanged(file, samples.get(artifactPath));
      if (!isStable) logger.debug("Inbox scanner: skip — file still being written", { artifactPath });
      return isStable;
    });
  }
}

/** No folders, links or pipes, and nothing that is still being downloaded. */
async function listFiles(folderPath: string): Promise<string[] | undefined> {
  let entries: Dirent[];
  try {
    entries = await readdir(folderPath, { withFileTypes: true });
  } catch (error) {
    logger.debug("Inbox scanner: folder not scannable", { folderPath, error: messageOf(error) });
    return undefined;
  }
  return entries
    .filter((entry) => entry.isFile() && !isUnfinishedDownload(entry.name))
    .map(({ name }) => join(folderPath, name));
}

/** Without those that have gone. */
async function takeSamples(paths: readonly string[]): Promise<FileIdentity[]> {
  const samples = await mapConcurrently(paths, SAMPLED_AT_ONCE, (path) =>
    identifyFile(path).catch(() => null),
  );
  return samples.filter((sample) => sample !== null);
}
