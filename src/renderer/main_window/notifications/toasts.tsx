import { useEffect, useEffectEvent } from "react";
import { useStore } from "../bridge/store.ts";
import { Progress } from "../primitives/progress.tsx";
import { dismissToast, type Toast, toastStore } from "./notify.ts";
import { useMainPartToasts } from "./use-main-part-toasts.ts";

const DOT_COLORS: Readonly<Record<Toast["kind"], string>> = {
  info: "bg-accent-info",
  success: "bg-accent-success",
  warning: "bg-accent-warning",
  error: "bg-accent-destructive",
};

/** Short notices, which leave by themselves. */
export function Toasts() {
  useMainPartToasts();
  const toasts = useStore(toastStore);
  return (
    <div role="status" className="fixed right-4 bottom-10 z-50 flex w-80 flex-col gap-2">
      {toasts.map((toast) => (
        <ToastCard key={toast.id} toast={toast} />
      ))}
    </div>
  );
}

function ToastCard({ toast }: { toast: Toast }) {
  const { id, kind, message, progress } = toast;
  const end = useEffectEvent(() => dismissToast(id));
  useEffect(() => {
    const timer = setTimeout(() => end(), toast.duration);
    return () => clearTimeout(timer);
  }, [toast]);
  return (
    <div className="flex animate-appear items-start gap-3 rounded-lg border border-border-default bg-surface-0 p-3 shadow-floating dark:bg-surface-2">
      <span className={`mt-1.5 size-2 shrink-0 rounded-full ${DOT_COLORS[kind]}`} />
      <div className="min-w-0 flex-1">
        <p className="break-words">{message}</p>
        {progress !== undefined && <Progress label={message} value={progress} className="mt-2" />}
      </div>
    </div>
  );
}
