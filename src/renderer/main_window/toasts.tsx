/*
 * Stacks the current toasts in a corner, each with a dot, its message and, where it has one, a
 * progress bar. The list lives in useToasts; each card runs its own timer and asks for its removal
 * when that ends.
 */
import { useEffect, useEffectEvent } from "react";
import { type Toast, useToasts } from "./use-toasts.ts";

const DEFAULT_COLOR = "bg-accent-info";

/**
 * Keyed by plain strings, since a toast's type may be any: one that isn't listed here gets the
 * default colour.
 */
const DOT_COLORS: Readonly<Record<string, string>> = {
  success: "bg-accent-success",
  warning: "bg-accent-warning",
  error: "bg-accent-destructive",
};

/** Short notices of the main part, which leave by themselves. */
export function Toasts() {
  const [toasts, dismiss] = useToasts();
  return (
    <div role="status" className="fixed bottom-4 left-4 flex w-80 flex-col gap-2">
      {toasts.map((toast) => (
        <ToastCard key={toast.id} toast={toast} onEnd={() => dismiss(toast.id)} />
      ))}
    </div>
  );
}

function ToastCard({ toast, onEnd }: { toast: Toast; onEnd: () => void }) {
  const { type, message, progress } = toast;
  // onEnd is a new function with each render of the list. As an effect event it is called in its
  // latest form without being a dependency, so a render doesn't start the timer over.
  const end = useEffectEvent(onEnd);
  // Depends on the toast object itself. An update puts a new object in its place, so the full
  // duration starts again, while the timers of the other toasts run on.
  useEffect(() => {
    const timer = setTimeout(() => end(), toast.duration);
    return () => clearTimeout(timer);
  }, [toast]);
  return (
    <div className="flex items-start gap-3 rounded-lg border border-border-default bg-surface-1 p-3 text-sm shadow-lg">
      <span className={`mt-1.5 size-2 shrink-0 rounded-full ${DOT_COLORS[type] ?? DEFAULT_COLOR}`} />
      <div className="min-w-0 flex-1">
        <p className="break-words">{message}</p>
        {progress !== undefined && (
          <progress
            max={100}
            value={progress}
            aria-label={message}
            className="mt-2 block h-1 w-full appearance-none [&::-webkit-progress-bar]:bg-surface-3 [&::-webkit-progress-value]:bg-accent-info"
          />
        )}
      </div>
    </div>
  );
}
