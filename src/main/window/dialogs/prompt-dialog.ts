/*
 * Draws a page with a text field and two buttons and opens it as a page dialog. Either button,
 * Enter or Escape sends the close request, on which the window closes itself. The promise doesn't
 * wait for that.
 */
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { CLOSE_DIALOG_CHANNEL, dialogPage, escapeHtml, openPageDialog } from "./page-dialog.ts";

export interface PromptDialogOptions {
  readonly title?: string;
  readonly message: string;
  readonly defaultValue?: string;
  readonly placeholder?: string;
  readonly submitLabel?: string;
  readonly cancelLabel?: string;
}

const logger = OTelLoggerFactory.getLogger("kestrune.dialog.prompt");

/**
 * The script runs before the page exists, so it waits for the document before looking up its
 * elements. An Enter that only finishes an input method's composition must not close the dialog,
 * hence isComposing.
 */
const promptPreload = `
addEventListener("DOMContentLoaded", () => {
  const close = () => send(${JSON.stringify(CLOSE_DIALOG_CHANNEL)});
  for (const button of document.querySelectorAll("button")) button.addEventListener("click", close);
  addEventListener("keydown", ({ key, isComposing }) => {
    if (key === "Escape" || (key === "Enter" && !isComposing)) close();
  });
  document.querySelector("input").select();
});
`;

/** Resolves with null once the dialog is shown: what the user types there stays there. */
export async function showPromptDialog(options: PromptDialogOptions): Promise<null> {
  const { defaultValue = "", placeholder = "", message } = options;
  // The caller's texts also land inside quoted attributes, which is why quotes are escaped too.
  const content = `<p id="message">${escapeHtml(message)}</p>
<input type="text" aria-labelledby="message" value="${escapeHtml(defaultValue)}" placeholder="${escapeHtml(placeholder)}" autofocus>
<footer>
<button type="submit">${escapeHtml(options.submitLabel || "OK")}</button>
<button>${escapeHtml(options.cancelLabel || "Cancel")}</button>
</footer>`;
  try {
    const html = dialogPage(options.title || "Input Required", content);
    await openPageDialog({ width: 400, height: 200, html, preload: promptPreload });
  } catch (error) {
    logger.error("Failed to show prompt dialog", { error });
  }
  // Also reached after a logged failure, so null doesn't prove that the dialog appeared.
  return null;
}
