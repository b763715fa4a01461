import { parseProviderUrlParams } from "../../claude/parse-provider-url-params.ts";
import type { IMessageEnrichment } from "../enrichment/enrich-all-data.ts";
import type { IMessagePayload, UrlPreview } from "../enrichment/payload-data.ts";
import { synthesizeSystemEventText } from "../entities/system-event.ts";
import type { ChatMessage } from "../messages-rows.ts";

/** Stand for a picture, and for what an app shows. */
const MARKERS_ONLY = /^[\uFFFC\uFFFD\s\0]*$/;
const NO_MARKER_OF_PICTURES = /^[^\uFFFC]*$/;

/** What a message says: its subject, if it has one, above its text. */
export function buildContentChain(
  isEvent: boolean,
  message: ChatMessage,
  participantName: string | undefined,
  enrichment: IMessageEnrichment | undefined,
  payload: IMessagePayload | undefined,
): string {
  if (isEvent) return synthesizeSystemEventText(message, participantName);
  const subject = message.subject?.trim() ?? "";
  const plainText = enrichment?.attributedBody?.plainText;
  if (plainText && !isBrokenContent(plainText, payload !== undefined)) return putAbove(plainText, subject);
  if (payload?.provider === "url-preview" && payload.data.url) {
    return putAbove(String(payload.data.url), subject);
  }
  return textOfApp(payload, subject) ?? putAbove(message.text ?? "", subject);
}

function putAbove(text: string, subject: string): string {
  if (subject === "") return text;
  return text.trim() === "" ? subject : `${subject}\n${text}`;
}

/** Whether a text only marks the place of something that is told elsewhere. Those of pictures are needed. */
export function isBrokenContent(text: string, hasPayload: boolean): boolean {
  return MARKERS_ONLY.test(text) && (hasPayload || NO_MARKER_OF_PICTURES.test(text));
}

/** The reader of blocks takes from it what the app says. */
function textOfApp(payload: IMessagePayload | undefined, subject: string): string | undefined {
  if (!payload || payload.provider === "url-preview" || payload.raw) return undefined;
  const data = payload.data as Exclude<IMessagePayload["data"], UrlPreview>;
  if (typeof data.ldtext !== "string" && typeof data.an !== "string") return undefined;
  const urlParams = parseProviderUrlParams(data.URL);
  return JSON.stringify({
    ...data,
    ...(subject && { ldtext: putAbove(String(data.ldtext || data.an || ""), subject) }),
    ...(urlParams && { urlParams }),
  });
}
