/*
 * Turns a short message into a bus event that carries a toast notice for the window. The four
 * public methods differ only in the kind they pass on to one private method, which fills in the
 * duration and publishes. Nothing is kept between calls but the bus and the name of the source.
 */
import { ToastEventType, type ToastNotice } from "../../../../shared/channels/toast.ts";
import { createBusEvent } from "./bus-event.ts";
import type { CentralEventBus } from "./central-event-bus.ts";

export interface ToastOptions {
  /** Milliseconds. */
  readonly duration?: number;
}

/**
 * Stands in when the options or their duration are left out. An explicit 0 is kept, as a default
 * applies only to undefined.
 */
const DEFAULT_DURATION_MS = 4_000;

/** Puts short notices before the user, in the main window. */
export class ToastPublisher {
  readonly #eventBus: Pick<CentralEventBus, "publish">;
  readonly #source: string;

  constructor(eventBus: Pick<CentralEventBus, "publish">, source: string) {
    this.#eventBus = eventBus;
    this.#source = source;
  }

  info(message: string, options?: ToastOptions): void {
    this.#publish("info", message, options);
  }

  success(message: string, options?: ToastOptions): void {
    this.#publish("success", message, options);
  }

  warning(message: string, options?: ToastOptions): void {
    this.#publish("warning", message, options);
  }

  error(message: string, options?: ToastOptions): void {
    this.#publish("error", message, options);
  }

  // An event of severity "error" would stay in the window until it is dismissed.
  #publish(
    kind: ToastNotice["kind"],
    message: string,
    { duration = DEFAULT_DURATION_MS }: ToastOptions = {},
  ) {
    // The kind travels in the data while the severity stays "info": error("Stone") publishes kind
    // "error" with durationMs 4000. The same constant serves as event type and as renderer
    // channel, so the two can't drift apart.
    this.#eventBus.publish(
      createBusEvent({
        type: ToastEventType.SHOWN,
        category: "UI",
        severity: "info",
        data: { kind, message, durationMs: duration } satisfies ToastNotice,
        metadata: { source: this.#source, rendererChannel: ToastEventType.SHOWN, priority: "high" },
      }),
    );
  }
}
