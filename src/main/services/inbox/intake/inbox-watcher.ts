import { join, relative } from "node:path";
import { setImmediate } from "node:timers/promises";
import { z } from "zod";
import type { BusEvent } from "../../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import { SSEventType } from "../../../core/event-bus/ss-event-type.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { FileWatcher } from "../../../filesystem/watcher/file-watcher.ts";
import type { InboxPipeline } from "../pipeline/inbox-pipeline.ts";
import { INBOX_STABILITY_MS } from "./inbox-scanner.ts";
import { isUnfinishedDownload } from "./unfinished-downloads.ts";

export interface InboxWatcherParts {
  /** Where the inbox is on the disk. */
  readonly folderPath: string;
  /** The same folder as the file watcher calls it. */
  readonly virtualPath: string;
  readonly pipeline: Pick<InboxPipeline, "process">;
  readonly eventBus: Pick<CentralEventBus, "subscribe">;
  readonly fileWatcher: Pick<FileWatcher, "watch" | "unwatch">;
}

const WatcherErrorSchema = z.object({
  virtualPath: z.string(),
  error: z.string(),
  /** What the system refuses to watch. */
  path: z.string().optional(),
});

const FOLLOWED_EVENTS = [SSEventType.FILESYSTEM_EXTERNAL_ADD, SSEventType.FILESYSTEM_EXTERNAL_CHANGE];

/** What comes without an item, or with one that is no file, is of no interest. */
const FileChangeSchema = z.object({
  item: z.object({
    type: z.literal("file"),
    uriRoot: z.string(),
    pathSegments: z.array(z.string()).default([]),
  }),
});

const logger = OTelLoggerFactory.getLogger("kestrune.features.inbox.watcher");

/** Hands each file to the pipeline that is put into the inbox or changed there. */
export class InboxWatcher {
  readonly #parts: InboxWatcherParts;
  readonly #inFlight = new Set<Promise<void>>();
  #unsubscribers: readonly (() => void)[] = [];
  #started = false;
  #isRefused = false;

  constructor(parts: InboxWatcherParts) {
    this.#parts = parts;
  }

  getVirtualPath(): string {
    return this.#parts.virtualPath;
  }

  /** Whether the system won't tell of new files. */
  get isRefused(): boolean {
    return this.#isRefused;
  }

  async start(): Promise<void> {
    const { eventBus, folderPath, virtualPath } = this.#parts;
    if (this.#started) {
      logger.debug("Inbox watcher: already started", { virtualPath });
      return;
    }
    this.#started = true;
    this.#unsubscribers = [
      ...FOLLOWED_EVENTS.map((type) => eventBus.subscribe(type, (event) => this.handleEvent(event))),
      eventBus.subscribe(SSEventType.FILESYSTEM_WATCHER_ERROR, ({ data }) => this.#hearError(data)),
    ];
    await this.#parts.fileWatcher.watch(virtualPath);
    const details = { virtualPath, folderPath, stabilityThresholdMs: INBOX_STABILITY_MS };
    logger.info("Inbox watcher: started", details);
  }

  /** Nobody tells when a folder that was away has come back: what is followed then is the one that is gone. */
  async renew(): Promise<void> {
    if (!this.#started) return this.start();
    const { fileWatcher, virtualPath } = this.#parts;
    await fileWatcher.unwatch(virtualPath);
    this.#isRefused = false;
    await fileWatcher.watch(virtualPath);
  }

  /** Ends once all that it has handed over is settled. */
  async stop(): Promise<void> {
    if (!this.#started) return;
    this.#started = false;
    const { fileWatcher, virtualPath } = this.#parts;
    for (const unsubscribe of this.#unsubscribers) {
      try {
        unsubscribe();
      } catch (error) {
        logger.warn("Inbox watcher: unsubscribe threw on stop", { error });
      }
    }
    this.#unsubscribers = [];
    try {
      await fileWatcher.unwatch(virtualPath);
    } catch (error) {
      logger.warn("Inbox watcher: unwatch failed", { virtualPath, error });
    }
    while (this.#inFlight.size > 0) await Promise.all(this.#inFlight);
    logger.info("Inbox watcher: stopped", { virtualPath });
  }

  handleEvent({ data }: Pick<BusEvent, "data">): void {
    const item = FileChangeSchema.safeParse(data).data?.item;
    // Others have watchers of their own.
    if (item?.uriRoot !== this.#parts.virtualPath) return;
    const { pathSegments } = item;
    const [name, ...deeper] = pathSegments;
    if (!name || deeper.length > 0) {
      logger.debug("Inbox watcher: ignoring non-top-level entry", { pathSegments });
      return;
    }
    // Once it is complete, it gets its own name, which is told like a new file.
    if (!isUnfinishedDownload(name)) this.#track(join(this.#parts.folderPath, name));
  }

  #hearError(data: unknown): void {
    const { folderPath, virtualPath } = this.#parts;
    const failure = WatcherErrorSchema.safeParse(data).data;
    if (failure?.virtualPath !== virtualPath) return;
    // A single file of the folder may be closed to everybody.
    if (failure.path !== undefined && relative(folderPath, failure.path) !== "") return;
    this.#isRefused = true;
    logger.warn("Inbox watcher: the system doesn't report new files", failure);
  }

  #track(artifactPath: string): void {
    const run = this.#process(artifactPath).finally(() => this.#inFlight.delete(run));
    this.#inFlight.add(run);
  }

  async #process(artifactPath: string): Promise<void> {
    // Whoever told of the file doesn't wait for it.
    await setImmediate();
    try {
      await this.#parts.pipeline.process(artifactPath);
    } catch (error) {
      logger.error("Inbox watcher: pipeline process threw", { artifactPath, error });
    }
  }
}
