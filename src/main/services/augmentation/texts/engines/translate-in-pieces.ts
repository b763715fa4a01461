import { estimateTokens } from "../../../../libs/estimate-tokens.ts";
import { takePiece } from "./take-piece.ts";
import {
  EMPTY_INPUT,
  type EngineText,
  refuse,
  type TextEngine,
  type TextOutcome,
  type TextRequest,
} from "./text-engine.ts";

/** What the small model can translate at once. Services leave out less in short texts, too. */
const LONGEST_PIECE = { chars: 6000, tokens: 1700 };
const FEWEST_TOKENS = 200;

/**
 * Translates a text of any length. All of it is handed back or nothing. That can take hours: before each further piece,
 * `findObjection` tells what speaks against going on.
 */
export async function translateInPieces(
  request: TextRequest,
  engine: TextEngine,
  findObjection: () => Promise<string | undefined>,
): Promise<TextOutcome> {
  const whole = request.text.trim();
  let limit = LONGEST_PIECE;
  let translation: EngineText | undefined;
  let start = 0;
  while (start < whole.length) {
    const objection = translation && (await findObjection());
    if (objection) return refuse(objection);
    const { text, gap } = takePiece(whole, limit, start);
    const outcome = await engine.write({ ...request, text });
    if (outcome.ok) {
      translation = append(translation, { ...outcome, text: outcome.text + gap });
      start += text.length + gap.length;
    } else if (outcome.isTooLong && estimateTokens(text) > FEWEST_TOKENS) {
      // Some languages need more tokens than others of the same script.
      limit = { chars: text.length / 2, tokens: estimateTokens(text) / 2 };
    } else {
      return outcome;
    }
  }
  return translation ?? refuse(EMPTY_INPUT.translate);
}

function append(before: EngineText | undefined, piece: EngineText): EngineText {
  if (!before) return piece;
  // How long one piece took says nothing of the whole.
  const { serviceTimings: _, ...serviceMetadata } = before.serviceMetadata;
  return { ...before, text: before.text + piece.text, serviceMetadata };
}
