import { isRecord, type PlainRecord, textOf } from "../../../../../../../shared/values.ts";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import type { AppleContact } from "../../../shared/address-book/apple-contact.ts";
import { CONTACT_UID_START } from "../blocks/contact-blocks.ts";

/** The contacts that the datastore has from earlier imports. They serve to name people, and make no blocks. */
export function recallContacts({ knownBlocks }: Pick<PluginContext, "knownBlocks">): RecalledContact[] {
  const blocks = knownBlocks?.rootsFrom(CONTACT_UID_START) ?? [];
  return blocks.map(({ uid, metadata }) => {
    const { full_name, first_name, last_name, nickname, phones, emails } = metadata.entity?.properties ?? {};
    return {
      sourceId: uid.slice(CONTACT_UID_START.length),
      firstName: textOf(first_name),
      lastName: textOf(last_name),
      fullName: textOf(full_name),
      nickname: textOf(nickname),
      phones: recordsOf(phones).map(({ number, label }) => ({
        number: textOf(number),
        label: textOf(label),
      })),
      emails: recordsOf(emails).map(({ email, label }) => ({ address: textOf(email), label: textOf(label) })),
      original: {},
      isRecalled: true,
    };
  });
}

export interface RecalledContact extends AppleContact {
  readonly isRecalled: true;
}

export const isRecalled = (contact: AppleContact): boolean => "isRecalled" in contact;

const recordsOf = (value: unknown): PlainRecord[] => (Array.isArray(value) ? value.filter(isRecord) : []);
