import { useEffect, useEffectEvent } from "react";
import { ToastEventType, type ToastNotice } from "../../../shared/channels/toast.ts";
import { useBusEvents } from "./use-bus-events.ts";

const SHOWN_TOASTS = 3;

const DOT_COLORS: Readonly<Record<ToastNotice["kind"], string>> = {
  info: "bg-accent-info",
  success: "bg-accent-success",
  warning: "bg-accent-warning",
  error: "bg-accent-destructive",
};

/** Short notices of the main part, which leave by themselves. */
export function Toasts() {
  const [events, dismiss] = useBusEvents(ToastEventType.SHOWN, SHOWN_TOASTS);
  return (
    <div role="status" className="fixed bottom-4 left-4 flex w-80 flex-col gap-2">
      {events.map(({ id, data }) => (
        <Toast key={id} notice={data as ToastNotice} onEnd={() => dismiss(id)} />
      ))}
    </div>
  );
}

function Toast({ notice, onEnd }: { notice: ToastNotice; onEnd: () => void }) {
  const { kind, message, durationMs } = notice;
  const end = useEffectEvent(onEnd);
  useEffect(() => {
    const timer = setTimeout(() => end(), durationMs);
    return () => clearTimeout(timer);
  }, [durationMs]);
  return (
    <div className="flex items-start gap-3 rounded-lg border border-border-default bg-surface-1 p-3 text-sm shadow-lg">
      <span className={`mt-1.5 size-2 shrink-0 rounded-full ${DOT_COLORS[kind]}`} />
      <p className="min-w-0 flex-1 break-words">{message}</p>
    </div>
  );
}
