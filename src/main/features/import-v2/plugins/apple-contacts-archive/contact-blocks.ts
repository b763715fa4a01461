import { createHash } from "node:crypto";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import { sourceTimeOrEpoch } from "../../framework/source-time-or-epoch.ts";
import type { AppleContact } from "../../shared/address-book/apple-contact.ts";
import { buildContactDetailInputForAppleContact } from "../../shared/address-book/build-contact-detail-input-for-apple-contact.ts";
import { extractAppleContactEntity } from "../../shared/address-book/extract-apple-contact-entity.ts";
import { buildContactDetailBlocks } from "../../shared/build-contact-detail-blocks.ts";
import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../shared/vocabulary/property-flags.ts";
import { ListShapes } from "../../shared/vocabulary/shapes.ts";
import type { LoadedContact } from "./merge-contacts.ts";

/** The same for every source: a later export has another name, and a copy of it another folder. */
export const ROOT_SOURCE_UID = "apple-contacts-archive";

const HASH_LENGTH = 16;

interface ArchiveFacts {
  readonly sourceName: string;
  readonly sourceMode: string;
  readonly extractionMode: string;
  readonly dbFlavor: string | undefined;
  readonly contactCount: number;
  /** Within the source. */
  readonly selectedDbPaths: readonly string[];
  readonly candidateCounts: { readonly macos: number; readonly backup: number };
}

/** Holds all contacts. */
export function buildRootBlock(facts: ArchiveFacts): PluginBlockOutput {
  const { sourceName, sourceMode, extractionMode, dbFlavor, contactCount, selectedDbPaths } = facts;
  return {
    source_uid: ROOT_SOURCE_UID,
    content: sourceName,
    ctime: new Date(0),
    mtime: new Date(0),
    structure_type: "set",
    is_boundary: true,
    is_entry: false,
    container: null,
    sequence: -1,
    metadata: {
      entity: {
        type: EntityType.Archive,
        subtype: "export-archive",
        properties: {
          platform: "apple-contacts",
          source_name: sourceName,
          source_mode: sourceMode,
          contact_count: contactCount,
          db_flavor: dbFlavor,
        },
      },
      shape: ListShapes.container.archive(),
      propertyFlags: DEFAULT_PROPERTY_FLAGS,
      original: { sourceName, extractionMode, selectedDbPath: selectedDbPaths[0], selectedDbPaths },
      processed_data: {
        blockType: "apple_contacts_archive",
        datasource: "abbu",
        dbFlavor,
        contactCount,
        candidateCounts: facts.candidateCounts,
      },
    },
  };
}

export function buildContactStem({ sourceId, fullName }: AppleContact): string {
  const hash = createHash("sha256").update(`${sourceId}\0${fullName}`).digest("hex");
  return `apple-contact-${hash.slice(0, HASH_LENGTH)}`;
}

/** The block of a contact, and those of its numbers and addresses. */
export function buildContactBlocks(
  { contact, dbFlavor }: LoadedContact,
  sourceUid: string,
  sequence: number,
): PluginBlockOutput[] {
  const { original, createdAt, modifiedAt, ...facts } = contact;
  const block: PluginBlockOutput = {
    source_uid: sourceUid,
    content: nameForDisplay(contact),
    container: ROOT_SOURCE_UID,
    sequence,
    ctime: sourceTimeOrEpoch(createdAt),
    mtime: sourceTimeOrEpoch(modifiedAt),
    structure_type: "sequence",
    is_boundary: true,
    is_entry: true,
    metadata: {
      ...extractAppleContactEntity(contact, "apple"),
      original,
      normalized: { ...facts, createdAt: createdAt?.toISOString(), modifiedAt: modifiedAt?.toISOString() },
      processed_data: {
        blockType: "apple_contact",
        datasource: "abbu",
        dbFlavor,
        sourceId: contact.sourceId,
      },
    },
  };
  return [block, ...buildContactDetailBlocks(buildContactDetailInputForAppleContact(contact, block))];
}

/** Some cards hold no more than a number. */
function nameForDisplay({ fullName, nickname, emails, phones }: AppleContact): string {
  return fullName || nickname || emails[0]?.address || phones[0]?.number || "";
}
