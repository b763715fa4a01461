import type { SideEffectClass } from "./action-capabilities.ts";

export interface ApprovalFact {
  readonly label: string;
  readonly value: string;
  /** The card has no room for all of it. The window asks for the rest when somebody wants to read it. */
  readonly isCut?: boolean;
}

/** What an action may say about itself on the card that people see before they allow it. */
export interface ApprovalText {
  /** What is about to happen, in a few words. People read the action's `forPeople.name` in its place, which says more. */
  readonly action: string;
  /** The present text that won't be there afterwards. It stands first on the card. Empty where there is none. */
  readonly goes?: string;
  readonly summary?: string;
  readonly description?: string;
  readonly affects?: string;
  readonly impact?: string;
  readonly inputSummary?: readonly ApprovalFact[];
  /** People can take it back themselves. Otherwise it is as final as the action. */
  readonly reversibility?: "reversible";
}

/** What an action says that is marked `replacesText`. */
export type ReplacingApprovalText = ApprovalText & Required<Pick<ApprovalText, "goes">>;

/** The whole card. Who asks and how dangerous it is never comes from the action's own text. */
export interface ApprovalPayload extends Omit<ApprovalText, "goes" | "reversibility"> {
  readonly goes?: ApprovalFact;
  readonly actor?: { readonly id: string; readonly type: string };
  readonly actionDomain?: string;
  readonly sideEffectClass?: SideEffectClass;
  readonly hasCompensation?: boolean;
  readonly compensationActionId?: string;
  readonly riskLevel?: "low" | "medium" | "high";
  readonly reversibility?: "reversible" | "auto-revert-attempt" | "irreversible";
}
