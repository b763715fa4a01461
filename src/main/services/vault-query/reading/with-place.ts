import type { PlacedHit } from "../../../../../shared/vault-query/vault-query-envelope.ts";

/**
 * A text for a model, with what it doesn't say itself below it: what a message answers, when an appointment is, and where a
 * mail lay.
 */
export function withPlace(
  text: string | undefined,
  { notes, appointment, folder }: Pick<PlacedHit, "notes" | "appointment" | "folder">,
): string {
  return [text, notes, appointment, folder && `Folder: ${folder}`].filter(Boolean).join("\n");
}
