import { speakerLineOf } from "../../../../../shared/reading/speaker.ts";
import { isRecord, type PlainRecord, parseRecord } from "../../../../../shared/values.ts";
import { describeAppointment } from "./describe-appointment.ts";
import { describeMail } from "./describe-mail.ts";
import { nameSpeaker } from "./name-speaker.ts";
import { writeLocalDay, writeLocalTime } from "./write-local-time.ts";

export interface WrittenText {
  readonly content: string;
  /** As JSON text. */
  readonly metadata: string | null;
  /** Milliseconds since the epoch. */
  readonly ctime: number;
}

/** Writes the texts of a document one after the other, with what somebody sees around them: who says each, and when. */
export class Transcript {
  #before = "";

  /** Of a text in the middle of what somebody says, the speaker has to be given. */
  write({ content, metadata: json, ctime }: WrittenText, speakerAbove: string | null = null): string {
    const metadata = parseRecord(json) ?? {};
    const speaker = nameSpeaker(metadata) ?? speakerAbove;
    const described = describeMailOrAppointment(metadata, content);
    if (described !== undefined) return described;
    return speaker === null ? content : this.#writeTurn(speaker, content, metadata, ctime);
  }

  #writeTurn(speaker: string, content: string, metadata: PlainRecord, ctime: number): string {
    const line = speakerLineOf(content, metadata);
    const { timestamp } = isRecord(metadata.processed_data) ? metadata.processed_data : {};
    const before = `${speaker}, ${writeLocalDay(ctime)}`;
    if (before === this.#before && !line) return content;
    this.#before = before;
    const heading = [speaker, writeLocalTime(ctime), line && timestamp].filter(Boolean).join(", ");
    const text = content.slice(line.length).trimStart();
    return heading ? `${heading}: ${text}` : text;
  }
}

/** With all that stands at its top. Nothing for other texts. */
export function describeMailOrAppointment(metadata: PlainRecord, title: string): string | undefined {
  const mail = describeMail(metadata, title);
  const appointment = describeAppointment(metadata);
  if (mail.length === 0 && !appointment) return undefined;
  return [...(mail.length > 0 ? mail : [title]), ...(appointment?.details ?? [])].join("\n");
}
