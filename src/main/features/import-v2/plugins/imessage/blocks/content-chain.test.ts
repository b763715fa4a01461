/*
 * Checks what `buildContentChain` puts below the subject of a message. No enrichment is passed, so
 * what follows the subject comes from the row's own text or from the payload.
 */
import { expect, it } from "vitest";
import type { IMessagePayload } from "../enrichment/payload-data.ts";
import type { ChatMessage } from "../messages-rows.ts";
import { buildContentChain } from "./content-chain.ts";

const link: IMessagePayload = { provider: "url-preview", data: { url: "https://a.example" } };
/**
 * Has `an` but no `ldtext`, so "Chess" is what the subject is put above.
 */
const game: IMessagePayload = { provider: "com.example.game", data: { an: "Chess", move: 3 } };

it.each([
  ["text", "See you", undefined, "Dinner\nSee you"],
  ["nothing", null, undefined, "Dinner"],
  ["the place of a picture", "\uFFFC", undefined, "Dinner\n\uFFFC"],
  ["a link", null, link, "Dinner\nhttps://a.example"],
  ["what an app says", null, game, '{"an":"Chess","move":3,"ldtext":"Dinner\\nChess"}'],
])("puts the subject of a message above %s", (_, text, payload, content) => {
  // The space after "Dinner" shows that the subject is trimmed.
  const message = { subject: "Dinner ", text } as ChatMessage;
  expect(buildContentChain(false, message, undefined, undefined, payload)).toBe(content);
});
