import { homedir } from "node:os";
import { join } from "node:path";
import { messageOf } from "../../../../../libs/message-of.ts";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import type { AppleContact } from "../../../shared/address-book/apple-contact.ts";
import { readAllMacOSContacts } from "../../../shared/address-book/read-all-macos-contacts.ts";
import { readBackupContacts } from "../../../shared/address-book/read-backup-contacts.ts";
import { copyBackupAddressBook } from "../../../shared/iphone-backup/backup-address-book.ts";
import { isCutOff } from "../../../shared/sqlite-source/is-cut-off.ts";
import type { MessagesSource } from "../source/open-source.ts";
import { nameContacts } from "./name-contacts.ts";
import { recallContacts } from "./recall-contacts.ts";

interface FoundContacts {
  readonly contacts: readonly AppleContact[];
  /** A part of them could not be read. */
  readonly hasFailed: boolean;
}

/** The phone's database of messages, which was archived without its address book. */
const ARCHIVED_FROM_PHONE = /^[0-9a-f]{40}$/i;

/** The address book that belongs to the messages, and whom else the vault knows: people are named after them, too. */
export async function readContacts(
  source: MessagesSource,
  context: PluginContext,
): Promise<readonly AppleContact[]> {
  const { contacts, hasFailed } = await readAddressBook(source, context).catch((error) => {
    const message = "[iMessage] Contact matching failed, proceeding without contacts";
    context.logger.warn(message, { error: messageOf(error) });
    return { contacts: [], hasFailed: true };
  });
  if (hasFailed) {
    const message =
      "The address book, or a part of it, could not be read: some people are shown by their numbers";
    context.pushWarning({ code: "CONTACTS_UNREADABLE", message });
  }
  const known = recallContacts(context);
  const named = nameContacts(contacts, known);
  const found = new Set(named.map(({ sourceId }) => sourceId));
  return [...named, ...known.filter(({ sourceId }) => !found.has(sourceId))];
}

const isFromPhone = ({ databasePath, backup }: MessagesSource, { fsApi }: PluginContext): boolean =>
  backup !== undefined || ARCHIVED_FROM_PHONE.test(fsApi.basename(databasePath));

async function readAddressBook(source: MessagesSource, context: PluginContext): Promise<FoundContacts> {
  const { backup, workFolder } = source;
  const { logger } = context;
  const loaded = "Apple contacts loaded for matching";
  if (isFromPhone(source, context)) {
    const addressBook = backup && (await copyBackupAddressBook(backup, workFolder));
    const hasFailed = addressBook !== undefined && (await isCutOff(addressBook));
    const contacts = addressBook ? readBackupContacts(addressBook) : [];
    logger.info(loaded, { contacts: contacts.length });
    return { contacts, hasFailed };
  }
  const folder = join(homedir(), "Library/Application Support/AddressBook");
  const { contacts, sourcesRead, errors } = readAllMacOSContacts(folder);
  for (const error of errors) logger.warn("[iMessage] Contact source read error", { error });
  logger.info(loaded, { contacts: contacts.length, sourcesRead, errors: errors.length });
  return { contacts, hasFailed: errors.length > 0 };
}
