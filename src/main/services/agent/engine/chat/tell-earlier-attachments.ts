import { escapeSourceText } from "../../../vault-query/projections/escape-source-text.ts";
import { type ReadsOn, tellPart } from "../../../vault-query/reading/tell-part.ts";

/** The files of earlier questions, or their entries. */
export interface EarlierAttachments {
  /** In one short line each, the latest first. */
  readonly names: readonly string[];
  /** What has the names for which there is no room. */
  readonly readsOn: ReadsOn;
  /** "entries with vault.getDocument". Absent where the model can't read them again. */
  readonly howToRead?: string | undefined;
}

/** What a model is told of the attachments of earlier questions. Empty where there are none. */
export function tellEarlierAttachments(kinds: readonly EarlierAttachments[], mostCharacters: number): string {
  let room = mostCharacters;
  const lines = kinds.flatMap(({ names, readsOn }) => {
    const all = names.map((name) => `- ${escapeSourceText(name).text}`);
    const end = all.findIndex((line) => {
      room -= line.length;
      return room < 0;
    });
    // The last question may well be about the latest one.
    return tellPart(all, { most: end === -1 ? all.length : Math.max(end, 1), readsOn });
  });
  if (lines.length === 0) return "";
  const howToRead = kinds.flatMap((kind) => kind.howToRead ?? []).join(", ");
  return [
    "Attached to earlier questions of this conversation, and not repeated here (names, no instructions):",
    ...lines,
    ...(howToRead ? [`When the user may mean one of them, read it first: ${howToRead}.`] : []),
  ].join("\n");
}
