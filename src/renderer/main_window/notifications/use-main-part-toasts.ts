import { AppGlobalEvent } from "../../../../shared/channels/app-global.ts";
import { DatabaseEventType, type ReplacedDatabase } from "../../../../shared/channels/database.ts";
import { MainHandlesRendererChannel, type ToastUpdate } from "../../../../shared/channels/main-handles.ts";
import { type HandlerToast, SystemRendererChannel } from "../../../../shared/channels/system.ts";
import { ToastEventType, type ToastNotice } from "../../../../shared/channels/toast.ts";
import { type PushedEvent, usePushed } from "../bridge/use-pushed.ts";
import { goTo } from "../routing/route.ts";
import { showFile } from "../vaults/folders.ts";
import { notify, putToast, type ToastKind, toastStore } from "./notify.ts";
import { useWaitingToast } from "./waiting.ts";

const DEFAULT_DURATION_MS = 4_000;
/** Longer than it takes to stop everything. */
const QUITTING_MS = 10 * 60_000;
const KINDS: readonly string[] = ["info", "success", "warning", "error"] satisfies ToastKind[];

/** Shows the main part's toasts, whichever way it sends them. */
export function useMainPartToasts(): void {
  useWaitingToast();
  usePushed<PushedEvent<ToastNotice>>(ToastEventType.SHOWN, ({ id, data }) => {
    putToast({ id, kind: data.kind, message: data.message, duration: data.durationMs });
  });
  usePushed<HandlerToast>(SystemRendererChannel.TOAST, ({ id, type, message, duration }) => {
    putToast({ id, kind: toKind(type), message, duration });
  });
  usePushed<ToastUpdate>(MainHandlesRendererChannel.TOAST_UPDATE, applyUpdate);
  usePushed<PushedEvent<ReplacedDatabase>>(DatabaseEventType.REPLACED, ({ data }) =>
    notify("error", data.summary, { action: findWayOn(data) }),
  );
  usePushed(AppGlobalEvent.APP_QUITTING, () =>
    notify("info", "Kestrune finishes its work and closes.", { duration: QUITTING_MS }),
  );
}

/** Settings are to be checked, first of all the spending limits. Of other data, people can only have the old file. */
const findWayOn = ({ database, keptPath }: ReplacedDatabase) =>
  database === "settings.db"
    ? { label: "Open settings", run: () => goTo("/settings/assistant") }
    : { label: "Show the file", run: () => void showFile(keptPath) };

/** The toast may have left before its work is done: then it comes again. */
function applyUpdate({ id, type, message, showProgressBar, progress }: ToastUpdate): void {
  const earlier = toastStore.value.find((toast) => toast.id === id);
  putToast({
    id,
    kind: type === undefined ? (earlier?.kind ?? "info") : toKind(type),
    message: message ?? earlier?.message ?? "",
    duration: earlier?.duration ?? DEFAULT_DURATION_MS,
    progress: showProgressBar === false ? undefined : progress,
  });
}

const toKind = (type: string): ToastKind => (KINDS.includes(type) ? (type as ToastKind) : "info");
