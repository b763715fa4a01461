import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { CLOSE_DIALOG_CHANNEL, dialogPage, escapeHtml, openPageDialog } from "./page-dialog.ts";

export interface CustomDialogButton {
  readonly id: string;
  readonly label: string;
  readonly type?: string;
}

export interface CustomDialogOptions {
  readonly width?: number;
  readonly height?: number;
  readonly modal?: boolean;
  readonly resizable?: boolean;
  /** The source of another script that runs before the page, with `request`, `send` and `on`. */
  readonly preload?: string;
  /** A complete page instead of the one made of the options below. */
  readonly html?: string;
  readonly title?: string;
  readonly message?: string;
  readonly buttons?: readonly CustomDialogButton[];
}

const logger = OTelLoggerFactory.getLogger("kestrune.dialog.custom");

const customDialogPreload = `
addEventListener("click", ({ target }) => {
  if (target.closest("button")) send(${JSON.stringify(CLOSE_DIALOG_CHANNEL)});
});
`;

/** Resolves with null once the dialog is shown. */
export async function showCustomDialog(options: CustomDialogOptions): Promise<null> {
  try {
    await openPageDialog({
      width: options.width || 500,
      height: options.height || 300,
      modal: options.modal ?? true,
      resizable: options.resizable ?? false,
      html: options.html || customPage(options),
      preload: options.preload || customDialogPreload,
    });
  } catch (error) {
    logger.error("Failed to show custom dialog", { error });
  }
  return null;
}

function customPage({ title, message = "", buttons = [] }: CustomDialogOptions): string {
  const drawn = buttons.map(
    ({ id, label, type }) =>
      `<button id="${escapeHtml(id)}" data-type="${escapeHtml(type || "normal")}">${escapeHtml(label)}</button>`,
  );
  return dialogPage(title || "Dialog", `<p>${escapeHtml(message)}</p>\n<footer>${drawn.join("")}</footer>`);
}
