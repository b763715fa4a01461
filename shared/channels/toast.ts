/** Short notices for the user, each a `ToastNotice`, on the bus and under the same name in the main window. */
export const ToastEventType = { SHOWN: "toast:shown" } as const;

export interface ToastNotice {
  readonly kind: "info" | "success" | "warning" | "error";
  readonly message: string;
  readonly durationMs: number;
}
