import { LOGGING_CHANNELS, type RendererLogRecord } from "../../../../shared/channels/logging.ts";
import { bridge } from "./bridge.ts";

/** Writes into the application's log, where a failure of the page can be found later. */
export function writeLog(
  level: RendererLogRecord["level"],
  message: string,
  attributes: Record<string, unknown> = {},
): void {
  const { error, ...rest } = attributes;
  const record: RendererLogRecord = {
    timestamp: Date.now(),
    level,
    loggerName: "kestrune.renderer.main",
    message,
    processType: "renderer",
    attributes: error === undefined ? rest : { ...rest, error: describe(error) },
  };
  bridge.send(LOGGING_CHANNELS.RENDERER_LOG, record);
}

/** Has failures that nothing in the page handles written into the log too. */
export function followUnhandledErrors(): void {
  window.addEventListener("error", ({ error }) => {
    // Without an error it is only a note of the browser's, such as one about a slow layout.
    if (error) writeLog("error", "Something failed in the window", { error });
  });
  window.addEventListener("unhandledrejection", ({ reason }) =>
    writeLog("error", "A failure in the window was not handled", { error: reason }),
  );
}

function describe(error: unknown): unknown {
  if (!(error instanceof Error)) return String(error);
  const { name, message, stack } = error;
  return { name, message, stack };
}
