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
      return `Take the folder “${nameOf(step.path)}”`;
    case "take-kind":
      return nameKind(step.kind);
    case "take-all":
      return "Import everything";
    case "allow-access":
      return "Open settings";
  }
}

/** For places that have no button. */
export const tellRefusal = ({ reason, nextStep }: Refusal): string => `${reason} ${describeStep(nextStep)}`;

/** For places that have one. */
export const tellBesideButton = (refusal: Refusal): string =>
  refusal.nextStep.type === "advice" ? tellRefusal(refusal) : refusal.reason;

function describeStep(step: NextStep): string {
  switch (step.type) {
    case "advice":
      return step.text;
    case "take-folder":
      return `Drop the folder “${nameOf(step.path)}”.`;
    case "take-kind":
      return `Choose “${nameKind(step.kind)}” for it.`;
    case "take-all":
      return "Drop all of it again to import everything.";
    case "allow-access":
      return "Allow it in the system’s settings, under Full Disk Access.";
  }
}

const nameOf = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path;
const nameKind = (kind: string): string => IMPORTABLE_DATASOURCES.find(({ id }) => id === kind)?.name ?? kind;

export const NEEDS_FOLDER = advise("This comes in only with its folder.", "Drop the folder.");
const SINGLE_MAIL = advise("Single mails can’t be read.", "Export the whole mailbox as mbox.");
export const READ_FROM_BROWSER: Refusal = {
  reason: "Kestrune reads bookmarks from the browser itself.",
  nextStep: { type: "take-kind", kind: CHROMIUM_BOOKMARKS.id, paths: [] },
};

/** As browsers call them: "bookmarks_1_2_26.html", "Safari Bookmarks.html", "favorites_1_2_26.html". */
const EXPORTED_BOOKMARKS = /(?:^|\s)(?:bookmarks|favorites)[\w .()-]*\.html?$/i;

/** Archives that can't be opened here; within another archive, no archive can. */
export const isPackedOtherwise = (name: string, isInArchive = false): boolean =>
  /\.(rar|7z|tar|t?gz|bz2|xz)$/i.test(name) || (isInArchive && /\.zip$/i.test(name));

export const explainPacked = (name: string): Refusal =>
  advise(`“${name}” is packed in a way that Kestrune can’t open.`, "Unpack it, and choose what you get.");

/** For a single file of which no import is known. */
export function refuseFile(name: string): Refusal {
  if (isPackedOtherwise(name)) return explainPacked(name);
  if (/\.emlx?$/i.test(name)) return SINGLE_MAIL;
  return EXPORTED_BOOKMARKS.test(name) ? READ_FROM_BROWSER : NEEDS_FOLDER;
}
