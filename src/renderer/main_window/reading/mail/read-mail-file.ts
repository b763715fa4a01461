/*
 * Fetches a mail file, parses it with PostalMime and returns the subject, text, attachment names
 * and a Mail for display. The parsed headers are first renamed to the property names that readMail
 * takes, so a file goes through the same reader as the mails of a conversation.
 */
import { fromHtml } from "hast-util-from-html";
import { toText } from "hast-util-to-text";
import PostalMime, { type Address } from "postal-mime";
import { type Mail, readMail } from "../../../../../shared/reading/mail.ts";
import { writePerson } from "../../../../../shared/reading/write-person.ts";

interface MailFile {
  readonly subject: string;
  readonly mail: Mail;
  readonly text: string;
  /** The names of what is attached to it. */
  readonly files: readonly string[];
}

/** Only what there is to read: a page in it is never drawn as one. */
export async function readMailFile(address: string): Promise<MailFile> {
  const response = await fetch(address);
  if (!response.ok) throw new Error("The file is not there any more.");
  const mail = await PostalMime.parse(await response.arrayBuffer());
  const { from, to, cc, bcc, subject = "", date, attachments } = mail;
  const properties = {
    from: from?.address,
    from_name: from?.name,
    subject,
    date,
    to: namesOf(to),
    cc: namesOf(cc),
    bcc: namesOf(bcc),
  };
  // A plain text of nothing but blanks counts as missing, so the HTML is turned into text instead.
  // With neither, the text is empty.
  return {
    subject: subject || "(no subject)",
    mail: readMail(properties),
    text: (mail.text?.trim() ? mail.text : toText(fromHtml(mail.html ?? ""))).trim(),
    files: attachments.map(({ filename }) => filename || "an unnamed file"),
  };
}

/**
 * A group of two gives its two members and drops its own name. A missing header gives an empty
 * list.
 */
const namesOf = (addresses: readonly Address[] = []): string[] =>
  addresses.flatMap(({ name, address = "", group }) => (group ? namesOf(group) : writePerson(name, address)));
