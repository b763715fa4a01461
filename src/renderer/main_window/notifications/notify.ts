import { Store } from "../bridge/store.ts";
import { inPlainWords } from "../problems/explain-file-trouble.ts";

export type ToastKind = "info" | "success" | "warning" | "error";

/** A short notice of the window's own or of the main part. */
export interface Toast {
  readonly id: string | number;
  readonly kind: ToastKind;
  readonly message: string;
  /** Milliseconds; it stays while the pointer or the focus is on it. */
  readonly duration: number;
  /** How much of the work is done, in per cent. */
  readonly progress?: number;
  /** What the user may want to do about it, such as undo it. */
  readonly action?: { readonly label: string; readonly run: () => void };
}

const KEPT_TOASTS = 4;
const DURATION_MS = 4_000;
const ERROR_DURATION_MS = 10_000;

/** The latest toasts, newest first. */
export const toastStore = new Store<readonly Toast[]>([]);

let count = 0;

/** Tells the user what has been done, or why it could not be. The same isn't told twice at once. */
export function notify(
  kind: ToastKind,
  message: string,
  options: Partial<Omit<Toast, "kind" | "message">> = {},
) {
  count += 1;
  const duration = kind === "error" ? ERROR_DURATION_MS : DURATION_MS;
  const same = toastStore.value.find((toast) => toast.kind === kind && toast.message === message);
  putToast({ id: same?.id ?? `window-${count}`, kind, message, duration, ...options });
}

/** A toast that is there keeps its place. */
export function putToast(stated: Toast): void {
  const toast = { ...stated, message: inPlainWords(stated.message) };
  toastStore.set((toasts) => {
    const index = toasts.findIndex(({ id }) => id === toast.id);
    return index < 0 ? [toast, ...toasts].slice(0, KEPT_TOASTS) : toasts.with(index, toast);
  });
}

export const dismissToast = (id: Toast["id"]): void =>
  toastStore.set((toasts) => toasts.filter((toast) => toast.id !== id));
