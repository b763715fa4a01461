/*
 * Draws the toasts of toastStore as a stack of cards and, while mounted, also takes in those that
 * the main part sends. Both meet in the store: useMainPartToasts writes to it, and useStore
 * renders what comes out. Each card runs its own timer and takes itself out of the store by its
 * id, as do its buttons.
 */
import { CircleAlert, CircleCheck, Info, type LucideIcon, TriangleAlert, X } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { useStore } from "../bridge/store.ts";
import { Button } from "../primitives/button.tsx";
import { cx } from "../primitives/cx.ts";
import { IconButton } from "../primitives/icon-button.tsx";
import { Progress } from "../primitives/progress.tsx";
import { isolateNames } from "./isolate-names.ts";
import { dismissToast, type Toast, type ToastKind, toastStore } from "./notify.ts";
import { useMainPartToasts } from "./use-main-part-toasts.ts";

/**
 * The icon and the class that colours it, by kind. As the record covers the whole of ToastKind, a
 * new kind doesn't compile until it has a sign here.
 */
const SIGNS: Readonly<Record<ToastKind, readonly [LucideIcon, color: string]>> = {
  info: [Info, "text-accent-info"],
  success: [CircleCheck, "text-accent-success"],
  warning: [TriangleAlert, "text-accent-warning"],
  error: [CircleAlert, "text-accent-destructive"],
};

/** Short notices, which leave by themselves. */
export function Toasts() {
  useMainPartToasts();
  const toasts = useStore(toastStore);
  return (
    <section
      aria-label="Notices"
      aria-live="polite"
      className="pointer-events-none fixed right-4 bottom-[calc(anchor(--composer_top,2rem)+0.5rem)] z-50 flex w-88 max-w-[calc(100vw-2rem)] flex-col gap-2"
    >
      {toasts.map((toast) => (
        <ToastCard key={toast.id} toast={toast} />
      ))}
    </section>
  );
}

function ToastCard({ toast }: { toast: Toast }) {
  const { id, kind, message, progress, action } = toast;
  const [isHeld, setHeld] = useState(false);
  // An effect event, so that the timer reaches the current id without the effect having to depend
  // on it.
  const end = useEffectEvent(() => dismissToast(id));
  // The time starts again in full after a hold: an error with 10 seconds that is touched after 9
  // gets another 10 once it is let go. It also starts again when putToast replaces the toast, as
  // with new progress, since that makes a new object. Toasts that merely move down the stack keep
  // their object, and their timer runs on.
  useEffect(() => {
    // The cleanup of the run before has already stopped the timer, so nothing runs out while the
    // card is held.
    if (isHeld) return;
    const timer = setTimeout(() => end(), toast.duration);
    return () => clearTimeout(timer);
  }, [toast, isHeld]);
  const [Icon, color] = SIGNS[kind];
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only stays for as long as somebody reads it
    <div
      onPointerEnter={() => setHeld(true)}
      onPointerLeave={() => setHeld(false)}
      onFocus={() => setHeld(true)}
      onBlur={() => setHeld(false)}
      className="pointer-events-auto flex animate-appear items-start gap-2.5 tight:flex-wrap rounded-lg border border-border-default bg-surface-0 py-2.5 pr-2 pl-3 shadow-floating dark:bg-surface-2"
    >
      <Icon aria-hidden className={cx("mt-0.5 size-4 shrink-0 tight:hidden", color)} />
      <div className="min-w-0 flex-1 tight:basis-24">
        <p className="break-words">{isolateNames(message)}</p>
        {progress !== undefined && <Progress label={message} value={progress} className="mt-2 mb-1" />}
      </div>
      {action && (
        <Button
          size="small"
          kind="quiet"
          className="-my-1 font-medium text-text-link tight:order-last"
          onClick={() => {
            // The toast goes only after this returns: if it throws, the card stays with its
            // button. Work that it merely starts isn't waited for.
            action.run();
            dismissToast(id);
          }}
        >
          {action.label}
        </Button>
      )}
      <IconButton icon={X} label="Dismiss" className="-my-1" onClick={() => dismissToast(id)} />
    </div>
  );
}
