import { setTimeout as sleep } from "node:timers/promises";
import type { CDPSession } from "puppeteer-core";

const OPENER_PATIENCE_MS = 2_000;

/** Resolves once the page that holds this frame does something else again. */
type WaitForPage = (frameId: string) => Promise<unknown>;

/** Closes each window that a page opens by itself: only the main part opens windows, and it guards them. */
export class UninvitedPages {
  readonly #session: CDPSession;
  readonly #waitForPage: WaitForPage;
  readonly #ids = new Set<string>();

  private constructor(session: CDPSession, waitForPage: WaitForPage) {
    this.#session = session;
    this.#waitForPage = waitForPage;
    session.on("Target.targetCreated", ({ targetInfo: { targetId, openerFrameId } }) => {
      if (!openerFrameId) return;
      this.#ids.add(targetId);
      // Fails only when the page is gone.
      this.#close(targetId, openerFrameId).catch(() => {});
    });
    session.on("Target.targetDestroyed", ({ targetId }) => void this.#ids.delete(targetId));
  }

  static async watch(session: CDPSession, waitForPage: WaitForPage): Promise<UninvitedPages> {
    const pages = new UninvitedPages(session, waitForPage);
    await session.send("Target.setDiscoverTargets", { discover: true, filter: [{ type: "page" }] });
    return pages;
  }

  /** Until it is closed, such a page may ask for nothing. */
  has(frameId: string): boolean {
    return this.#ids.has(frameId);
  }

  get areAny(): boolean {
    return this.#ids.size > 0;
  }

  async #close(targetId: string, openerFrameId: string): Promise<void> {
    // A page hangs for good when its new window vanishes while it is still opening it.
    await Promise.race([this.#waitForPage(openerFrameId), sleep(OPENER_PATIENCE_MS)]);
    await this.#session.send("Target.closeTarget", { targetId });
  }
}
