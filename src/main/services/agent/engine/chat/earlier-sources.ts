import type { CitationMap } from "../../../vault-query/citations/citation-map.ts";
import { findCitedHandles } from "../../../vault-query/citations/cited-handles.ts";
import type { HydratedHistory } from "../../memory/history/hydrated-history.ts";
import { messageContentToText } from "../../memory/history/summaries/message-content-to-text.ts";

/** Longer ones are no numbers that a conversation comes to. */
const NUMBERED = /^S(\d{1,6})$/;

/** The last number that a source has had in what a model reads of a conversation, be it in a summary. */
export function findLastSourceNumber({ messages, sources = {} }: HydratedHistory): number {
  const answers = messages.filter(({ role }) => role !== "user");
  const cited = answers.flatMap(({ content }) => findCitedHandles(messageContentToText(content)));
  const numbers = [...Object.keys(sources), ...cited].flatMap((handle) => NUMBERED.exec(handle)?.[1] ?? []);
  return Math.max(0, ...numbers.map(Number));
}

/** Those of the sources that a text names, also together as in "[S1, S2]". */
export function pickNamedSources(sources: CitationMap, text: string): CitationMap {
  const words = new Set(text.match(/\w+/g));
  return Object.fromEntries(Object.entries(sources).filter(([handle]) => words.has(handle)));
}
