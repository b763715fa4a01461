import { setTimeout } from "node:timers/promises";
import { BridgeChannel } from "../../../../shared/channels/bridge.ts";
import type { ShellPage } from "../../../shell/api/page.ts";
import type { RequestHub } from "../../../shell/api/request-hub.ts";

const PATIENCE_MS = 10_000;

/** Knows which pages hear what is sent to them: a message that comes before its listener is lost. */
export class ListeningPages {
  readonly #announcements = new WeakMap<ShellPage, PromiseWithResolvers<void>>();

  constructor(requests: Pick<RequestHub, "on">) {
    requests.on(BridgeChannel.PAGE_READY, ({ sender: { page } }) => {
      this.#announcementOf(page).resolve();
      const forget = page.on("navigated", () => {
        this.#announcements.delete(page);
        forget();
      });
    });
  }

  /** Gives up waiting after a while: the page may have failed to load. */
  async whenListening(page: ShellPage): Promise<void> {
    await Promise.race([
      this.#announcementOf(page).promise,
      setTimeout(PATIENCE_MS, undefined, { ref: false }),
    ]);
  }

  #announcementOf(page: ShellPage): PromiseWithResolvers<void> {
    const known = this.#announcements.get(page) ?? Promise.withResolvers<void>();
    this.#announcements.set(page, known);
    return known;
  }
}
