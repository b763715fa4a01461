import type { PluginBlockOutput } from "../../../../framework/plugin-block-output.ts";
import { buildContactDetailBlocks } from "../../../../shared/build-contact-detail-blocks.ts";
import type { PstContactRecord } from "../pst-records.ts";
import { extractContactEntity, PLATFORM } from "./pst-entities.ts";
import { ROOT_IDS } from "./root-blocks.ts";

export function buildContactItemBlock(contact: PstContactRecord, sequence: number): PluginBlockOutput {
  const { sourceUid, subject, ctime, mtime, more } = contact;
  const { messageClass, originalFolderPath } = contact;
  return {
    source_uid: sourceUid,
    content: subject,
    container: ROOT_IDS.contacts,
    sequence,
    ctime,
    mtime,
    structure_type: "tree",
    is_boundary: true,
    is_entry: true,
    ...(more.birthday && { additional_dates: { birthday: new Date(more.birthday) } }),
    metadata: {
      ...extractContactEntity(contact),
      original: { messageClass, ...cardOf(contact), originalFolderPath },
      processed_data: { blockType: "contact-item", datasource: PLATFORM },
    },
  };
}

/** By which a contact is told from others of its name, as its block keeps it. */
export function cardOf(contact: PstContactRecord) {
  const { displayName, givenName, surname, companyName, title } = contact;
  const { emailAddresses, phones, postalAddress, more } = contact;
  return { displayName, givenName, surname, companyName, title, emailAddresses, phones, postalAddress, more };
}

export function buildContactDetails(contact: PstContactRecord): PluginBlockOutput[] {
  const { sourceUid, ctime, mtime, emailAddresses, phones, companyName, title, more } = contact;
  const numbers = [
    { value: phones.mobile, label: "mobile" },
    { value: phones.business, label: "work" },
    { value: phones.home, label: "home" },
    ...more.phones,
  ];
  return buildContactDetailBlocks({
    parentSourceUid: sourceUid,
    parentCtime: ctime,
    parentMtime: mtime,
    organization: { name: companyName, title },
    emails: emailAddresses.map((value, index) => ({ value, label: "other", is_primary: index === 0 })),
    phones: numbers.filter(({ value }) => value).map((phone) => ({ ...phone, is_primary: false })),
    addresses: more.addresses.map(({ value, label }) => ({ formatted: value, label })),
    urls: more.webPages.map((value) => ({ value })),
    birthday: more.birthday,
    nicknames: more.nickname ? [more.nickname] : [],
  });
}
