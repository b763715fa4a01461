import { foldersOf } from "../../../../../shared/reading/folders-of.ts";
import { type Mail, readMail } from "../../../../../shared/reading/mail.ts";
import { writePerson } from "../../../../../shared/reading/write-person.ts";
import { isRecord, type PlainRecord } from "../../../../../shared/values.ts";
import type { ReadingScope } from "../../reading-scope/reading-scope.ts";
import { writeLocalTime } from "./write-local-time.ts";

/** Some mails go to thousands. */
const LISTED_RECIPIENTS = 20;

/** What stands at the top of a mail; nothing for other texts. */
export function describeMail(metadata: PlainRecord, subject: string, reader: ReadingScope): string[] {
  const mail = mailOf(metadata);
  if (!mail) return [];
  const recipients = mail.recipients.map(({ label, names }) => {
    const others = names.length - LISTED_RECIPIENTS;
    const listed = names.slice(0, LISTED_RECIPIENTS).join(", ");
    return `${label}: ${listed}${others > 0 ? ` and ${others} more` : ""}`;
  });
  const date = mail.date === null ? "" : writeLocalTime(mail.date);
  const folder = folderOfMail(metadata);
  return [
    `From: ${nameSender(mail, reader)}`,
    ...recipients,
    ...(subject ? [`Subject: ${subject}`] : []),
    ...(date ? [`Date: ${date}`] : []),
    ...(folder ? [`Folder: ${folder}`] : []),
  ];
}

/** "Ann Lee (ann@example.org)". */
export function senderOf(metadata: PlainRecord, reader: ReadingScope): string | undefined {
  const mail = mailOf(metadata);
  return mail && nameSender(mail, reader);
}

/** Where it lies in its mail program, such as "Inbox, Work": spam is read with other eyes. */
export function folderOfMail(metadata: PlainRecord): string | undefined {
  return mailOf(metadata) && foldersOf(metadata).join(", ");
}

/** Whoever asks a model is its "User" in mails, too. */
function nameSender({ sender, address }: Mail, { ownAddress }: ReadingScope): string {
  const from = address || sender;
  if (from.toLowerCase() === ownAddress?.toLowerCase()) return `User (${from})`;
  return writePerson(sender, address);
}

function mailOf({ entity }: PlainRecord): Mail | undefined {
  return isRecord(entity) && entity.type === "Email" && isRecord(entity.properties)
    ? readMail(entity.properties)
    : undefined;
}
