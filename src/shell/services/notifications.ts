/*
 * Shows notifications through the helper extension and leads clicks back to the caller's options.
 * The map of open notifications ties both directions together: notify adds an entry under a new
 * id, and a failure, a click, a close from either side removes it. Showing is asynchronous while
 * notify returns at once, so the entry also tells whether a notification is still wanted.
 */
import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import type { NotificationOptions, ShellNotifications } from "../api/shell.ts";
import type { ChromeNotification } from "../browser/chrome-api.ts";
import { contentTypeOf } from "../browser/content-type.ts";
import type { HelperExtension } from "../browser/helper-extension.ts";

/** The system's own notifications. */
export class Notifications implements ShellNotifications {
  readonly #helper: HelperExtension;
  readonly #isSupported: boolean;
  readonly #open = new Map<string, NotificationOptions>();

  constructor(helper: HelperExtension, { isHeadless }: { readonly isHeadless: boolean }) {
    this.#helper = helper;
    this.#isSupported = !isHeadless;
    helper.on("notifications.onClosed", (id) => this.#open.delete(id));
    helper.on("notifications.onClicked", (id) => {
      // Read before closing, since #close deletes the entry. For an id no longer in the map
      // nothing is called.
      const clicked = this.#open.get(id);
      this.#close(id);
      clicked?.onClick?.();
    });
  }

  isSupported(): boolean {
    return this.#isSupported;
  }

  notify(options: NotificationOptions): { close(): void } {
    const id = randomUUID();
    this.#open.set(id, options);
    // Not awaited, so the caller gets its handle at once and learns of a failure only through
    // onFailed.
    this.#show(id, options).catch((error) => {
      this.#open.delete(id);
      options.onFailed?.(error);
    });
    return { close: () => this.#close(id) };
  }

  async #show(id: string, { title, body, icon, silent, urgency }: NotificationOptions): Promise<void> {
    const iconUrl = icon === undefined ? "icon.png" : await loadable(icon);
    // Closed while its icon was read.
    if (!this.#open.has(id)) return;
    // Only critical ones get the raised priority and stay until the user reacts.
    const notification: ChromeNotification = {
      type: "basic",
      iconUrl,
      title,
      message: body ?? "",
      silent,
      priority: urgency === "critical" ? 2 : 0,
      requireInteraction: urgency === "critical",
    };
    await this.#helper.call((chrome, id, shown) => chrome.notifications.create(id, shown), id, notification);
  }

  #close(id: string): void {
    // The deletion doubles as a guard: closing twice, or after the system has closed it, sends
    // nothing to the helper.
    if (!this.#open.delete(id)) return;
    this.#helper.call((chrome, shown) => chrome.notifications.clear(shown), id).catch(() => {});
  }
}

/** The helper can't read files. */
async function loadable(icon: string): Promise<string> {
  if (/^data:/i.test(icon)) return icon;
  // The type comes from the path; the content is embedded whole as base64.
  return `data:${contentTypeOf(icon)};base64,${await readFile(icon, "base64")}`;
}
