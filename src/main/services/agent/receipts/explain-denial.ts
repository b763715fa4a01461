import type { ActionSurface } from "../../../../../shared/actions/action-capabilities.ts";

export type ReceiptDenial = "not-found" | "vault-mismatch";

/** Only the application itself may learn that there is a receipt in another vault. */
export function explainDenial(denial: ReceiptDenial, surface: ActionSurface = "in-app"): ReceiptDenial {
  return surface === "in-app" ? denial : "not-found";
}
