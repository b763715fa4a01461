import { cutIntoPieces } from "./cut-into-pieces.ts";
import { refuse, type TextEngine, type TextOutcome, type TextRequest } from "./text-engine.ts";

/** What the small model can translate at once. Services leave out less in short texts, too. */
const PIECE = { chars: 6000, tokens: 1700 };

/**
 * Translates a text of any length. All of it is handed back or nothing. That can take hours: before each further piece,
 * `findObjection` tells what speaks against going on.
 */
export async function translateInPieces(
  request: TextRequest,
  engine: TextEngine,
  findObjection: () => Promise<string | undefined>,
): Promise<TextOutcome> {
  const [first = { text: "", gap: "" }, ...others] = cutIntoPieces(request.text.trim(), PIECE);
  const beginning = await engine.write({ ...request, text: first.text });
  if (!beginning.ok || others.length === 0) return beginning;
  let text = beginning.text + first.gap;
  for (const piece of others) {
    const objection = await findObjection();
    if (objection) return refuse(objection);
    const outcome = await engine.write({ ...request, text: piece.text });
    if (!outcome.ok) return outcome;
    text += outcome.text + piece.gap;
  }
  // How long one piece took says nothing of the whole.
  const { serviceTimings: _, ...serviceMetadata } = beginning.serviceMetadata;
  return { ok: true, text, serviceMetadata };
}
