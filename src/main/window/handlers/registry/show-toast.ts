/*
 * Builds a toast from a checked request, sends it to the main window's page and returns what was
 * sent, without waiting for a reply from the page.
 */
import { randomUUID } from "node:crypto";
import { z } from "zod";
import { type HandlerToast, SystemRendererChannel } from "../../../../../shared/channels/system.ts";
import type { HandlerDefinition } from "./handler-registry.ts";

const DEFAULT_DURATION_MS = 4_000;

const ToastSchema = z.object({
  message: z.string(),
  type: z.string().default("info"),
  duration: z.number().default(DEFAULT_DURATION_MS),
  title: z.string().optional(),
});

const ShownToastSchema = z.object({ toastId: z.string(), type: z.string(), message: z.string() });

/** Puts a short notice before the user. */
export const showToast: HandlerDefinition<z.output<typeof ToastSchema>, z.output<typeof ShownToastSchema>> = {
  name: "showToast",
  schema: ToastSchema,
  returnSchema: ShownToastSchema,
  handler: ({ message, type, duration, title }, { executionId, logger }) => {
    logger.info("Sending toast notification", { message, type, duration, title, executionId });
    const window = globalThis.mainWindowGlobal;
    // Thrown before an id exists, so no caller gets a toastId for a toast that had nowhere to go.
    if (!window) throw new Error("There is no main window to show a toast");
    // The title is folded into the text: "Import" with "3 notes" becomes "Import: 3 notes", while
    // an empty title counts as none.
    const toast: HandlerToast = {
      id: randomUUID(),
      type,
      message: title ? `${title}: ${message}` : message,
      duration,
    };
    window.page.send(SystemRendererChannel.TOAST, toast);
    const shown = { toastId: toast.id, type, message: toast.message };
    logger.info("Toast notification sent successfully", shown);
    return shown;
  },
};
