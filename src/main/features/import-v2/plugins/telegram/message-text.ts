import { isRecord } from "../../../../../../shared/values.ts";
import { fullNameOf, type TelegramMessage } from "./export-records.ts";
import { paragraphsIn } from "./paragraphs-in.ts";

/** The parts of a text with formatting are records, the others mere strings. */
export function joinText(text: TelegramMessage["text"]): string {
  if (!Array.isArray(text)) return text ?? "";
  return text.map((part) => String((isRecord(part) ? part.text : part) ?? "")).join("");
}

/** What a message says, and below it what it shares. Of one that only tells what happened, this. */
export function wordsOf(message: TelegramMessage): string {
  const said = [
    joinText(message.text),
    describePoll(message),
    describePlace(message),
    describeContact(message),
  ];
  return (
    said.filter(Boolean).join("\n") || paragraphsIn(message.others).join("\n") || describeAction(message)
  );
}

/** Whether it neither says nor shows anything that can be read here. */
export const isEmpty = (message: TelegramMessage): boolean =>
  !wordsOf(message) && !message.photo && !message.file && !message.sticker_emoji;

/** Stands for what can't be read. */
export const UNKNOWN_MESSAGE = "<message>";

/** Its words. Of one for which the export has no field for them, what it is. */
export function extractMessageText(message: TelegramMessage): string {
  const words = wordsOf(message);
  if (words || message.text != null) return words;
  return (
    (message.photo && "<photo>") ||
    (message.file && `<file: ${message.media_type || "unknown"}>`) ||
    message.sticker_emoji ||
    UNKNOWN_MESSAGE
  );
}

function describePoll({ poll }: TelegramMessage): string {
  if (!poll) return "";
  const answers = (poll.answers ?? []).map(({ text, voters }) =>
    voters == null ? joinText(text) : `${joinText(text)} (${voters})`,
  );
  return [`Poll: ${joinText(poll.question)}`, ...answers].join("\n");
}

function describePlace({ place_name, address, location_information }: TelegramMessage): string {
  const { latitude, longitude } = location_information ?? {};
  const coordinates = latitude == null || longitude == null ? "" : `${latitude}, ${longitude}`;
  const place = [place_name, address].filter(Boolean).join(", ") || coordinates;
  return place && `Place: ${place}`;
}

function describeContact({ contact_information: contact }: TelegramMessage): string {
  const described = contact && [fullNameOf(contact), contact.phone_number].filter(Boolean).join(", ");
  return described ? `Contact: ${described}` : "";
}

function describeAction({ type, action, title, members }: TelegramMessage): string {
  if (type !== "service" || !action) return "";
  switch (action) {
    case "create_group":
      return `Created group "${title ?? ""}"`;
    case "edit_group_title":
      return `Changed the group's name to "${title ?? ""}"`;
    case "invite_members":
      return `Invited ${(members ?? []).join(", ")}`;
    default:
      return `<${action}>`;
  }
}
