import type { Reaction } from "./reactions.ts";
import { SOMEBODY, type Speaker } from "./speaker.ts";

/** How a reader calls whoever the vault belongs to: models answer the "User", and people read of "You". */
export type Owner = "User" | "You";

interface Around {
  readonly owner: Owner;
  /** When it was said, in the form of whoever reads it. */
  readonly times?: readonly string[];
  /** The text of the message that it answers, where that is there for the reader. */
  readonly answered?: string | undefined;
}

/** What stands around the text of a message, as text. Each may be empty, but for the name and the heading. */
export interface SpeakerLines {
  /** "Carla, forwarded by User". */
  readonly name: string;
  /** "to “Shall we sell the boat?”". */
  readonly answer: string;
  /** Before the text: "Carla, 2024-03-01 10:05, to “Shall we sell the boat?”". */
  readonly heading: string;
  /** Below the text: "Reactions: 👍 Carla, Dan". */
  readonly reactions: string;
}

const ANSWERED_CHARACTERS = 80;

export function writeSpeaker(speaker: Speaker, { owner, times = [], answered }: Around): SpeakerLines {
  const { side, forwardedFrom, answers, reactions } = speaker;
  const said = side === "self" ? owner : speaker.name || SOMEBODY;
  const name = forwardedFrom ? `${forwardedFrom}, forwarded by ${said}` : said;
  const answer = answers && `to ${quote(answered)}`;
  return {
    name,
    answer,
    heading: [name, ...times, answer].filter(Boolean).join(", "),
    reactions:
      reactions.length > 0
        ? `Reactions: ${reactions.map((reaction) => writeReaction(reaction, owner)).join("; ")}`
        : "",
  };
}

function quote(text = ""): string {
  const line = text.replace(/\s+/g, " ").trim();
  const beginning = [...line.slice(0, 2 * ANSWERED_CHARACTERS)].slice(0, ANSWERED_CHARACTERS).join("");
  return line ? `“${beginning}${beginning.length < line.length ? "…" : ""}”` : "an earlier message";
}

/** Where many reacted, the source may name some of them only. */
function writeReaction({ emoji, count, names }: Reaction, owner: Owner): string {
  const others = count - names.length;
  const people = names.map((name) => (name === "You" ? owner : name)).join(", ");
  if (!people) return count > 1 ? `${emoji} ${count}` : emoji;
  return `${emoji} ${people}${others > 0 ? ` and ${others} more` : ""}`;
}
