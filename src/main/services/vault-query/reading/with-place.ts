import type { PlacedHit } from "../../../../../shared/vault-query/vault-query-envelope.ts";

/** A text for a model, with what it doesn't say itself below it: when an appointment is, and where a mail lay. */
export function withPlace(
  text: string | undefined,
  { appointment, folder }: Pick<PlacedHit, "appointment" | "folder">,
): string {
  return [text, appointment, folder && `Folder: ${folder}`].filter(Boolean).join("\n");
}
