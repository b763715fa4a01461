import { isRecord } from "../../../../libs/parse-record.ts";
import { fullNameOf, type TelegramMessage } from "./export-records.ts";

/** The parts of a text with formatting are records, the others mere strings. */
export function joinText(text: TelegramMessage["text"]): string {
  if (!Array.isArray(text)) return text ?? "";
  return text.map((part) => String((isRecord(part) ? part.text : part) ?? "")).join("");
}

/** What a message says, and below it what it shares. Of one without either, what it is. */
export function extractMessageText(message: TelegramMessage): string {
  const text = joinText(message.text);
  const shared = [describePoll(message), describePlace(message), describeContact(message)].filter(Boolean);
  if (shared.length > 0) return [text, ...shared].filter(Boolean).join("\n");
  if (message.text != null) return text || describeAction(message);
  return (
    describeAction(message) ||
    (message.photo && "<photo>") ||
    (message.file && `<file: ${message.media_type || "unknown"}>`) ||
    message.sticker_emoji ||
    "<message>"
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
  if (type !== "service") return "";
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
