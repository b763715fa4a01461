import type { ShellWindow, WindowOptions } from "../../../shell/api/window.ts";
import { SMALL_WINDOW_STYLE } from "../../../shell/dialogs/small-window-style.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";

export interface PageDialogOptions
  extends Pick<WindowOptions, "width" | "height" | "modal" | "resizable" | "frame"> {
  /** A complete page. */
  readonly html: string;
  /** The source of a script that runs before the page, with `request`, `send` and `on`. */
  readonly preload: string;
}

/** Sent by a dialog's page when one of its buttons has done its work. */
export const CLOSE_DIALOG_CHANNEL = "page-dialog:close";

/** A small window with a page of its own, shown once the page has loaded. */
export async function openPageDialog({ html, preload, ...options }: PageDialogOptions): Promise<ShellWindow> {
  const { windows, requests } = getPlatformShell();
  const window = await windows.create({
    modal: true,
    resizable: false,
    center: true,
    ...options,
    parent: windows.focused(),
    show: false,
    page: { bridgeScript: preload, platformAccess: false, isolated: true },
  });
  const close = ({ sender }: { sender: { id: number } }) => {
    if (sender.id === window.id) window.close();
  };
  requests.on(CLOSE_DIALOG_CHANNEL, close);
  window.on("closed", () => requests.removeListener(CLOSE_DIALOG_CHANNEL, close));
  try {
    await window.page.load(`data:text/html;charset=utf-8,${encodeURIComponent(html)}`);
  } catch (error) {
    window.destroy();
    throw error;
  }
  window.show();
  return window;
}

/** A page in the look of the application's message boxes. `content` is HTML. */
export function dialogPage(title: string, content: string): string {
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>${escapeHtml(title)}</title>
<style>${STYLE}</style>
<main>
<h1>${escapeHtml(title)}</h1>
${content}
</main>
</html>`;
}

export function escapeHtml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}

const STYLE = `${SMALL_WINDOW_STYLE}
:root { font: 14px/1.4 system-ui, sans-serif; }
main { display: flex; flex-direction: column; min-height: 100vh; box-sizing: border-box; padding: 14px 18px; gap: 8px; }
h1 { margin: 0; font-size: 15px; font-weight: 600; }
p { margin: 0; white-space: pre-wrap; overflow-wrap: anywhere; }
input, progress { width: 100%; box-sizing: border-box; }
input {
  padding: 6px 9px; border-radius: 7px; font: inherit; color: inherit;
  background: var(--surface); border: 1px solid var(--border);
}
progress { accent-color: var(--accent); }
footer { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; margin-top: auto; }
footer p { flex: 1; }
button {
  min-width: 84px; max-width: 100%; padding: 5px 14px; border-radius: 7px; font: inherit; font-weight: 500;
  color: inherit; background: var(--surface); border: 1px solid var(--border);
}
button:hover { background: var(--hover); }
`;
