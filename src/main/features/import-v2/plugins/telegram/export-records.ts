import { z } from "zod";
import { isRecord, type PlainRecord } from "../../../../../../shared/values.ts";

// A field that isn't what it should be counts as missing: one odd value must not cost the whole record.
const text = z.string().nullish().catch(null);
const number = z.number().nullish().catch(null);
const id = z.union([z.string(), z.number()]).nullish().catch(null);
const list = z.array(z.unknown()).nullish().catch(null);
const anything = z.unknown().optional();

const wording = z
  .union([z.string(), z.array(z.unknown())])
  .nullish()
  .catch(null);

const PersonSchema = z.object({ first_name: text, last_name: text, phone_number: text });

const PollSchema = z.object({
  question: wording,
  answers: z
    .array(z.object({ text: wording, voters: number }))
    .nullish()
    .catch(null),
});

const MessageSchema = z.object({
  id,
  type: text,
  date: text,
  /** Seconds since the epoch, which older exports lack. */
  date_unixtime: id,
  from: text,
  from_id: id,
  /** Who did what a service message tells. */
  actor: text,
  actor_id: id,
  action: text,
  title: text,
  members: list,
  text: wording,
  photo: text,
  file: text,
  media_type: text,
  mime_type: text,
  sticker_emoji: text,
  photo_file_size: number,
  file_size: number,
  duration_seconds: number,
  width: number,
  reply_to_message_id: id,
  forwarded_from: text,
  edited: text,
  reactions: z
    .array(z.object({ emoji: text, count: number }))
    .nullish()
    .catch(null),
  discard_reason: text,
  inline_bot_buttons: list,
  poll: PollSchema.nullish().catch(null),
  place_name: text,
  address: text,
  location_information: z.object({ latitude: number, longitude: number }).nullish().catch(null),
  contact_information: PersonSchema.nullish().catch(null),
  saved_from: anything,
  text_entities: anything,
});

const KNOWN_FIELDS: ReadonlySet<string> = new Set(Object.keys(MessageSchema.shape));

const OwnerSchema = PersonSchema.extend({ user_id: id, username: text });
const ContactSchema = PersonSchema.extend({ date: text, date_unixtime: id });
const ChatSchema = z.object({ id, name: text, type: text });

export interface TelegramMessage extends z.infer<typeof MessageSchema> {
  /** What it shares beyond the known fields: checklists, invoices, and whatever comes next. */
  readonly others: readonly unknown[];
}
export type TelegramOwner = z.infer<typeof OwnerSchema>;
export type TelegramContact = z.infer<typeof ContactSchema>;
export type TelegramChat = z.infer<typeof ChatSchema>;

export const readMessage = (record: PlainRecord): TelegramMessage => ({
  ...MessageSchema.parse(record),
  others: Object.entries(record).flatMap(([name, value]) =>
    typeof value === "object" && !KNOWN_FIELDS.has(name) ? [value] : [],
  ),
});
export const readOwner = (record: PlainRecord): TelegramOwner => OwnerSchema.parse(record);
export const readChat = (record: unknown): TelegramChat => ChatSchema.parse(isRecord(record) ? record : {});
export const readContact = (record: unknown): TelegramContact =>
  ContactSchema.parse(isRecord(record) ? record : {});

/** Undefined when the record tells no time that can be read. */
export function readTime({
  date,
  date_unixtime,
}: Pick<TelegramMessage, "date" | "date_unixtime">): Date | undefined {
  const seconds = Number.parseInt(String(date_unixtime), 10);
  const time = new Date(Number.isNaN(seconds) ? (date ?? "") : seconds * 1000);
  return Number.isNaN(time.getTime()) ? undefined : time;
}

/** When it was added. Their zoneless dates are not used. */
export const timeOfContact = ({ date_unixtime }: TelegramContact): Date =>
  readTime({ date_unixtime, date: undefined }) ?? new Date(0);

export const fullNameOf = ({ first_name, last_name }: z.infer<typeof PersonSchema>): string =>
  [first_name, last_name].filter(Boolean).join(" ");
