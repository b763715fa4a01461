import { OTelLoggerFactory } from "../logging/otel-logger-factory.ts";
import type { BusEvent } from "./bus-event.ts";
import type { EventRouter } from "./event-router.ts";
import { isBatchable } from "./renderer-router/batch-strategy.ts";
import { ChannelLoad } from "./renderer-router/channel-load.ts";
import { DuplicateFilter } from "./renderer-router/duplicate-filter.ts";
import { EventBatches } from "./renderer-router/event-batches.ts";
import { isApproval, queuePriority } from "./renderer-router/event-traits.ts";
import type { QueuedEvent } from "./renderer-router/queued-event.ts";
import { targetChannels } from "./renderer-router/target-channels.ts";
import { transformEvent } from "./renderer-router/transform-event.ts";
import { WaitingEvents } from "./renderer-router/waiting-events.ts";
import type { WindowLookup } from "./window-lookup.ts";

export interface RendererRouterConfig {
  /** Drop an event whose like was let through within `dedupeWindowMs`. */
  enableDeduplication: boolean;
  dedupeWindowMs: number;
  enableBatching: boolean;
  /** Hold events back while one of their channels is congested. */
  enableBackpressure: boolean;
  /** Messages per second at which a channel counts as congested. */
  maxPendingPerChannel: number;
  maxQueuedEvents: number;
  /** Make payloads sendable and replace large ones by a summary. */
  enableTransformations: boolean;
  /** Also send on the shared notification, activity and debug channels. */
  enableChannelMultiplexing: boolean;
  /** In characters of JSON. */
  payloadSizeThreshold: number;
}

const DEFAULT_CONFIG: RendererRouterConfig = {
  enableDeduplication: true,
  dedupeWindowMs: 100,
  enableBatching: true,
  enableBackpressure: true,
  maxPendingPerChannel: 100,
  maxQueuedEvents: 1000,
  enableTransformations: true,
  enableChannelMultiplexing: true,
  payloadSizeThreshold: 10_000,
};

const WINDOW_CHECK_MS = 1000;
const BACKPRESSURE_CHECK_MS = 5000;
const DEDUPE_CLEANUP_MS = 30_000;

/** Brings the events that name a window channel to the main window's page, no faster than it can take them. */
export class RendererRouter implements EventRouter {
  readonly routerName = "RendererRouter";
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.event-bus.renderer-router");
  readonly #windowManager: WindowLookup | undefined;
  readonly #config: RendererRouterConfig;
  readonly #duplicates: DuplicateFilter;
  readonly #load: ChannelLoad;
  readonly #waiting: WaitingEvents;
  readonly #batches = new EventBatches((queued, channel) => this.#send(queued, [channel]));
  readonly #timers: NodeJS.Timeout[];
  #rendererSignaledReady = false;
  #windowWasReady = false;

  constructor(windowManager?: WindowLookup, config: Partial<RendererRouterConfig> = {}) {
    this.#windowManager = windowManager;
    this.#config = { ...DEFAULT_CONFIG, ...config };
    this.#duplicates = new DuplicateFilter(this.#config.dedupeWindowMs);
    this.#load = new ChannelLoad(this.#config.maxPendingPerChannel);
    this.#waiting = new WaitingEvents(this.#config.maxQueuedEvents);
    this.#timers = [setInterval(() => this.#checkWindow(), WINDOW_CHECK_MS)];
    if (this.#config.enableDeduplication) {
      this.#timers.push(setInterval(() => this.#duplicates.forgetOld(), DEDUPE_CLEANUP_MS));
    }
    if (this.#config.enableBackpressure) {
      this.#timers.push(setInterval(() => this.#processQueuedEvents(), BACKPRESSURE_CHECK_MS));
    }
  }

  /** The page can listen, or, when it reloads, no longer can. */
  setRendererReady(ready: boolean): void {
    this.#rendererSignaledReady = ready;
    this.#windowWasReady = this.#isWindowReady();
    if (ready) this.#processQueuedEvents();
  }

  /** Point-to-point events go to the window that asked, which need not be the main one. */
  shouldRoute({ metadata }: BusEvent): boolean {
    return Boolean(metadata?.rendererChannel) && metadata?.routingMode !== "point-to-point";
  }

  route(original: BusEvent): void {
    const { enableDeduplication, enableTransformations, payloadSizeThreshold } = this.#config;
    // Two approvals of one run can look alike, and each has someone waiting for it.
    if (enableDeduplication && !isApproval(original) && this.#duplicates.isDuplicate(original)) return;

    const event = enableTransformations ? transformEvent(original, payloadSizeThreshold) : original;
    const channels = this.#channelsOf(event);
    if (channels.length === 0) return;

    const priority = queuePriority(event);
    const queued: QueuedEvent = { event, priority, timestamp: Date.now(), retryCount: 0, channels };
    if (!this.#isWindowReady()) {
      this.#logger.warn(
        `[RendererRouter] Window not ready, queueing event: ${original.type} (channels: ${channels.join(", ")}, priority: ${priority})`,
      );
      this.#queueEvent(queued);
    } else if (this.#isCongested(channels)) {
      this.#queueEvent(queued);
    } else {
      // Overtaking what still waits for the same channel, it would leave the page with old news.
      for (const earlier of this.#waiting.takeFor(channels)) this.#deliver(earlier);
      this.#deliver(queued);
    }
  }

  destroy(): void {
    for (const timer of this.#timers) clearInterval(timer);
    this.#batches.flushAll();
    this.#duplicates.clear();
    this.#load.clear();
  }

  #channelsOf(event: BusEvent): string[] {
    if (this.#config.enableChannelMultiplexing) return targetChannels(event);
    return event.metadata?.rendererChannel ? [event.metadata.rendererChannel] : [];
  }

  #isWindowReady(): boolean {
    if (!this.#rendererSignaledReady) return false;
    const window = this.#windowManager?.getMainWindow();
    return Boolean(window && !window.isDestroyed() && !window.page.isDestroyed() && !window.page.isCrashed());
  }

  #isCongested(channels: readonly string[]): boolean {
    return (
      this.#config.enableBackpressure && !channels.every((channel) => this.#load.canSendToChannel(channel))
    );
  }

  #queueEvent(queued: QueuedEvent): void {
    const dropped = this.#waiting.add(queued);
    if (!dropped) return;
    this.#logger.error(`[RendererRouter] Event queue full, dropping event: ${dropped.event.type}`, {
      waitedMs: Date.now() - dropped.timestamp,
      retryCount: dropped.retryCount,
    });
  }

  #checkWindow(): void {
    const ready = this.#isWindowReady();
    if (ready && (!this.#windowWasReady || !this.#config.enableBackpressure)) this.#processQueuedEvents();
    this.#windowWasReady = ready;
  }

  #processQueuedEvents(): void {
    // Without its window an event would only return to the queue, and lose its rank or even its place.
    if (this.#windowManager && !this.#isWindowReady()) return;
    const queuedEvents = this.#waiting.takeAll();
    if (queuedEvents.length === 0) return;
    this.#logger.debug(`[RendererRouter] Processing ${queuedEvents.length} queued events`);
    for (const queued of queuedEvents) this.#deliver(queued);
  }

  #deliver(queued: QueuedEvent): void {
    if (this.#config.enableBatching && isBatchable(queued.event)) {
      this.#batches.add(queued);
      return;
    }
    // The page must not hear that something ended, and only then that it began.
    this.#batches.flushAll();
    this.#send(queued, queued.channels);
  }

  #send(queued: QueuedEvent, channels: readonly string[]): void {
    if (!this.#windowManager) return;
    const window = this.#isWindowReady() ? this.#windowManager.getMainWindow() : undefined;
    if (!window) {
      this.#queueEvent({ ...queued, priority: "normal", retryCount: queued.retryCount + 1, channels });
      return;
    }
    for (const channel of channels) {
      this.#logger.debug(`[RendererRouter] Sending to renderer: ${queued.event.type} -> ${channel}`);
      this.#load.countMessage(channel);
      try {
        window.page.send(channel, queued.event);
      } catch (error) {
        this.#logger.error(`[RendererRouter] Failed to send to channel '${channel}'`, { error });
      }
    }
  }
}
