import { speakerCalled, speakerLineOf } from "../../../../../shared/reading/speaker.ts";
import { writeSpeaker } from "../../../../../shared/reading/write-speaker.ts";
import { type PlainRecord, parseRecord, recordOf, textOf } from "../../../../../shared/values.ts";
import type { ReadingScope } from "../../reading-scope/reading-scope.ts";
import { describeAppointment } from "./describe-appointment.ts";
import { describeMail } from "./describe-mail.ts";
import { readSpeakerForModels } from "./speaker-for-models.ts";
import { writeLocalTime } from "./write-local-time.ts";

export interface WrittenText {
  readonly content: string;
  /** As JSON text. */
  readonly metadata: string | null;
  /** Milliseconds since the epoch. */
  readonly ctime: number;
}

interface Surroundings {
  /** Of a text in the middle of what somebody says. */
  readonly speakerAbove?: string | undefined;
  /** What the text answers, as `findAnswered` tells. */
  readonly answered?: string | undefined;
}

/** Writes the texts of a document one after the other, with what somebody sees around them: who says each, and when. */
export class Transcript {
  readonly #reader: ReadingScope;
  #before = "";

  constructor(reader: ReadingScope) {
    this.#reader = reader;
  }

  write(
    { content, metadata: json, ctime }: WrittenText,
    { speakerAbove, answered }: Surroundings = {},
  ): string {
    const metadata = parseRecord(json) ?? {};
    const described = describeMailOrAppointment(metadata, content, this.#reader);
    if (described !== undefined) return described;
    const speaker = readSpeakerForModels(metadata) ?? (speakerAbove ? speakerCalled(speakerAbove) : null);
    if (!speaker) return content;
    const line = speakerLineOf(content, metadata);
    const moment = line && textOf(recordOf(metadata.processed_data).timestamp);
    const times = [writeLocalTime(ctime), moment];
    const { heading, reactions } = writeSpeaker(speaker, {
      owner: this.#reader.isUser ? "You" : "User",
      times,
      answered,
    });
    const said = line ? content.slice(line.length).trimStart() : content;
    const text = reactions ? `${said}\n${reactions}` : said;
    // Whoever goes on within the same minute needs no second introduction.
    if (heading === this.#before && !line) return text;
    this.#before = heading;
    return `${heading}: ${text}`;
  }
}

/** With all that stands at its top. Nothing for other texts. */
export function describeMailOrAppointment(
  metadata: PlainRecord,
  title: string,
  reader: ReadingScope,
): string | undefined {
  const mail = describeMail(metadata, title, reader);
  const appointment = describeAppointment(metadata);
  if (mail.length === 0 && !appointment) return undefined;
  return [...(mail.length > 0 ? mail : [title]), ...(appointment?.details ?? [])].join("\n");
}
