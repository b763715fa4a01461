/*
 * Shows a small window that follows long-running work through three request channels. Updates are
 * checked and passed on to the page, while cancelling and completing both destroy the window. Its
 * "closed" event is the one place where the listeners are removed and the returned promise is
 * settled, by whichever function `settle` holds at that moment.
 */
import { z } from "zod";
import { ProgressDialogChannel, type ProgressUpdate } from "../../../../shared/channels/window.ts";
import type { RequestHandler } from "../../../shell/api/request-hub.ts";
import type { ShellWindow } from "../../../shell/api/window.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";
import { dialogPage, escapeHtml, openPageDialog } from "./page-dialog.ts";

export interface ProgressDialogOptions {
  readonly title?: string;
  readonly message: string;
  /** From 0 to 100. */
  readonly progress?: number;
  readonly status?: string;
  readonly cancelable?: boolean;
  readonly indeterminate?: boolean;
  readonly onCancel?: () => void;
}

const { UPDATE_PROGRESS, CANCEL_PROGRESS, COMPLETE_PROGRESS } = ProgressDialogChannel;

/**
 * Coercion turns "40" into 40, while "abc" becomes NaN and fails, so that whole update is dropped.
 */
const ProgressUpdateSchema = z.object({
  progress: z.coerce.number().optional(),
  status: z.string().optional(),
});

const logger = OTelLoggerFactory.getLogger("kestrune.dialog.progress");

/**
 * A progress of 0 is applied, since only undefined is skipped; an empty status keeps the former
 * text. Setting textContent shows markup as plain characters.
 */
const progressPreload = `
on(${JSON.stringify(UPDATE_PROGRESS)}, ({ progress, status }) => {
  if (progress !== undefined) document.querySelector("progress").value = progress;
  if (status) document.getElementById("status").textContent = status;
});
addEventListener("click", ({ target }) => {
  if (target.closest("button")) send(${JSON.stringify(CANCEL_PROGRESS)});
});
`;

/**
 * Resolves when the work is told to be complete and rejects when the user cancels it. Closing the dialog cancels
 * what can be cancelled; other work goes on unseen.
 */
export async function showProgressDialog(options: ProgressDialogOptions): Promise<void> {
  const window = await openProgressWindow(options);
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const cancel = () => {
    try {
      options.onCancel?.();
    } finally {
      // In a finally block so that the caller is still told of the cancellation when onCancel
      // throws.
      reject(new Error("Operation cancelled"));
    }
  };
  // Closing the window by hand counts as cancelling only for cancelable work; otherwise the
  // promise simply resolves.
  let settle = options.cancelable ? cancel : resolve;
  const stopListening = listen({
    [UPDATE_PROGRESS]: (_event, message) => {
      const update = ProgressUpdateSchema.safeParse(message);
      if (update.success) window.page.send(UPDATE_PROGRESS, update.data satisfies ProgressUpdate);
    },
    [CANCEL_PROGRESS]: () => {
      if (options.cancelable) window.destroy();
    },
    [COMPLETE_PROGRESS]: () => {
      // Must come before destroy, whose "closed" event calls `settle`: cancelable work would
      // otherwise be rejected although it was completed.
      settle = resolve;
      window.destroy();
    },
  });
  window.on("closed", () => {
    stopListening();
    settle();
  });
  return promise;
}

async function openProgressWindow(options: ProgressDialogOptions): Promise<ShellWindow> {
  const { progress = 0, status = "", message, cancelable, indeterminate } = options;
  const content = `<p>${escapeHtml(message)}</p>
<progress max="100" value="${Number(progress)}"></progress>
<footer>
<p id="status" role="status">${escapeHtml(status)}</p>
${cancelable ? "<button>Cancel</button>" : ""}
</footer>`;
  try {
    // Awaited so that a failure to open is caught and logged here.
    return await openPageDialog({
      width: 400,
      height: 150,
      frame: !indeterminate,
      html: dialogPage(options.title || "Progress", content),
      preload: progressPreload,
    });
  } catch (error) {
    logger.error("Failed to show progress dialog", { error });
    // Passed on, so showProgressDialog rejects before it has registered a listener.
    throw error;
  }
}

function listen(listeners: Readonly<Record<string, RequestHandler>>): () => void {
  const { requests } = getPlatformShell();
  const entries = Object.entries(listeners);
  for (const [channel, listener] of entries) requests.on(channel, listener);
  // Removal needs the same function objects that were registered, which is why the entries are
  // kept.
  return () => {
    for (const [channel, listener] of entries) requests.removeListener(channel, listener);
  };
}
