import { parseRecord } from "../../../../../../shared/values.ts";
import type { BlockMetadata } from "../../framework/block-metadata.ts";
import type { TempDatabase } from "../../framework/temp-database.ts";
import { shareChannel } from "../../shared/address-book/share-channel.ts";
import { isUnpaired, NEW, OLD, type Side } from "./sides.ts";

/** As SQL: what a person or a company is called. */
export const FULL_NAME = `
  coalesce(metadata ->> '$.entity.properties.full_name', metadata ->> '$.entity.properties.name', '')`;

/** Some programs number contacts anew in each file: then only their name tells whether they are the same. */
export const OWN_ID_OF_CONTACT = `
  iif(metadata ->> '$.entity.type' = 'Contact',
    metadata ->> '$.original.uid' || iif(length(metadata ->> '$.original.uid') < 12, ' ' || ${FULL_NAME}, ''), NULL)`;

const contactsWithoutId = (side: Side) => `
  SELECT id, full_name, own.metadata FROM ${side.entries} AS entry CROSS JOIN ${side.blocks} AS own USING (id)
  WHERE entry.is_entry AND type = 'Contact' AND own_id IS NULL AND full_name <> '' AND ${isUnpaired(side)}`;

const namesOfOne = ({ blocks }: Side) => `
  SELECT ${FULL_NAME} FROM ${blocks}
  WHERE is_entry AND json_valid(metadata) AND metadata ->> '$.entity.type' = 'Contact' GROUP BY 1 HAVING count(*) = 1`;

const HAS_LEFT = `
  SELECT 1 FROM (${contactsWithoutId(OLD)}) JOIN (${contactsWithoutId(NEW)}) USING (full_name) LIMIT 1`;

const PAIR = `
  INSERT INTO pair
  SELECT old.id, new.id FROM (${contactsWithoutId(OLD)}) AS old JOIN (${contactsWithoutId(NEW)}) AS new USING (full_name)
  WHERE full_name IN (${namesOfOne(OLD)}) AND full_name IN (${namesOfOne(NEW)})
    AND share_channel(old.metadata, new.metadata)`;

/** Contacts without an id are the same if nobody else has the name, and they share a number or an address. */
export function pairContacts(tempDb: TempDatabase): void {
  if (!tempDb.get(HAS_LEFT)) return;
  tempDb.defineFunction("share_channel", (one, other) =>
    shareChannel(readProperties(one), readProperties(other)) ? "1" : null,
  );
  tempDb.run(PAIR);
}

const readProperties = (metadata: string | undefined) =>
  (parseRecord(metadata) as BlockMetadata | undefined)?.entity?.properties;
