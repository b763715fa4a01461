import { IMPORTABLE_DATASOURCES } from "../datasources/datasources.ts";
import { CHROMIUM_BOOKMARKS } from "../datasources/sources/chromium-bookmarks.ts";

/** What helps after a refusal. Words are for what Kestrune can't do itself. */
export type NextStep =
  | { readonly type: "advice"; readonly text: string }
  /** The file comes in only with the folder that it lies in. */
  | { readonly type: "take-folder"; readonly path: string }
  /** Another kind reads it. Without paths, it knows where its records lie. */
  | { readonly type: "take-kind"; readonly kind: string; readonly paths: readonly string[] }
  /** Several imports share out what one of them leaves. */
  | { readonly type: "take-all"; readonly paths: readonly string[] }
  /** The user has to allow it in the settings of macOS. */
  | { readonly type: "allow-access" };

/** Why something can't be imported, and the way on. */
export interface Refusal {
  readonly reason: string;
  readonly nextStep: NextStep;
}

export const advise = (reason: string, text: string): Refusal => ({
  reason,
  nextStep: { type: "advice", text },
});

/** What its button says. Undefined for mere advice. */
export function labelOfStep(step: NextStep): string | undefined {
  switch (step.type) {
    case "advice":
      return undefined;
    case "take-folder":
      return `Take the folder “${step.path.split(/[\\/]/).findLast(Boolean) ?? step.path}”`;
    case "take-kind":
      return IMPORTABLE_DATASOURCES.find(({ id }) => id === step.kind)?.name ?? step.kind;
    case "take-all":
      return "Import everything";
    case "allow-access":
      return "Open settings";
  }
}

/** The reason with its advice, for a place that has a button for everything else. */
export const explainRefused = ({ reason, nextStep }: Refusal): string =>
  nextStep.type === "advice" ? `${reason} ${nextStep.text}` : reason;

export const NEEDS_FOLDER = advise("This comes in only with its folder.", "Drop the folder.");

const SINGLE_MAIL = /\.emlx?$/i;
/** As browsers call them: "bookmarks_1_2_26.html", "Safari Bookmarks.html", "favorites_1_2_26.html". */
const EXPORTED_BOOKMARKS = /(?:^|\s)(?:bookmarks|favorites)[\w .()-]*\.html?$/i;

export const READ_FROM_BROWSER: Refusal = {
  reason: "Kestrune reads bookmarks from the browser itself.",
  nextStep: { type: "take-kind", kind: CHROMIUM_BOOKMARKS.id, paths: [] },
};

/** For a single file of which no import is known. */
export function refuseFile(name: string): Refusal {
  if (SINGLE_MAIL.test(name)) {
    return advise("Single mails can’t be read.", "Export the whole mailbox as mbox.");
  }
  return EXPORTED_BOOKMARKS.test(name) ? READ_FROM_BROWSER : NEEDS_FOLDER;
}
