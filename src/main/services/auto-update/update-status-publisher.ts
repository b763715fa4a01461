/*
 * Wraps each update status in an event and puts it on the central bus. The same channel serves as
 * event type and as renderer channel, so both change together. The error phase alone raises the
 * severity; the other phases go out as "info".
 */
import { SystemRendererChannel, type UpdateStatus } from "../../../../shared/channels/system.ts";
import { createBusEvent } from "../../core/event-bus/bus-event.ts";
import type { CentralEventBus } from "../../core/event-bus/central-event-bus.ts";

/** Tells the window how far an update has got. */
export class UpdateStatusPublisher {
  readonly #eventBus: Pick<CentralEventBus, "publish">;
  readonly #sourceName: string;

  constructor(eventBus: Pick<CentralEventBus, "publish">, sourceName: string) {
    this.#eventBus = eventBus;
    this.#sourceName = sourceName;
  }

  publish(status: UpdateStatus): void {
    const channel = SystemRendererChannel.UPDATE_STATUS;
    this.#eventBus.publish(
      createBusEvent({
        type: channel,
        category: "UI",
        severity: status.phase === "error" ? "error" : "info",
        data: { status },
        metadata: { rendererChannel: channel, priority: "normal", source: this.#sourceName },
      }),
    );
  }
}
