import { useEffect, useState } from "react";
import { MainHandlesRendererChannel, type ToastUpdate } from "../../../shared/channels/main-handles.ts";
import { type HandlerToast, SystemRendererChannel } from "../../../shared/channels/system.ts";
import { ToastEventType, type ToastNotice } from "../../../shared/channels/toast.ts";
import { bridge } from "./bridge.ts";
import type { PushedEvent } from "./use-bus-events.ts";

export interface Toast {
  readonly id: string | number;
  readonly type: string;
  readonly message: string;
  /** Milliseconds. */
  readonly duration: number;
  /** How much of the work is done, in per cent. */
  readonly progress?: number;
}

type Toasts = readonly Toast[];

const KEPT_TOASTS = 3;
const DEFAULT_DURATION_MS = 4_000;

/** The latest toasts, newest first, whichever way the main part sent them. */
export function useToasts(): [Toasts, (id: Toast["id"]) => void] {
  const [toasts, setToasts] = useState<Toasts>([]);
  useEffect(() => {
    const subscriptions = [
      bridge.on<PushedEvent>(ToastEventType.SHOWN, ({ id, data }) => {
        const { kind: type, message, durationMs: duration } = data as ToastNotice;
        setToasts((earlier) => put({ id, type, message, duration }, earlier));
      }),
      bridge.on<HandlerToast>(SystemRendererChannel.TOAST, (toast) =>
        setToasts((earlier) => put(toast, earlier)),
      ),
      bridge.on<ToastUpdate>(MainHandlesRendererChannel.TOAST_UPDATE, (update) =>
        setToasts((earlier) => put(applyUpdate(update, earlier), earlier)),
      ),
    ];
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe();
    };
  }, []);
  return [toasts, (id) => setToasts((earlier) => earlier.filter((toast) => toast.id !== id))];
}

/** A toast that is there keeps its place. */
function put(toast: Toast, toasts: Toasts): Toasts {
  const index = toasts.findIndex(({ id }) => id === toast.id);
  return index < 0 ? [toast, ...toasts].slice(0, KEPT_TOASTS) : toasts.with(index, toast);
}

/** The toast may have left before its work is done: then it comes again. */
function applyUpdate({ id, type, message, showProgressBar, progress }: ToastUpdate, toasts: Toasts): Toast {
  const earlier = toasts.find((toast) => toast.id === id);
  return {
    id,
    type: type ?? earlier?.type ?? "info",
    message: message ?? earlier?.message ?? "",
    duration: earlier?.duration ?? DEFAULT_DURATION_MS,
    progress: showProgressBar === false ? undefined : progress,
  };
}
