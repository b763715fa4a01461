/*
 * Reads one store with a query each for records, phones and e-mails, and joins them in memory. The
 * records give the order and the names, the two other tables are grouped by owner and looked up
 * for each record. Whether a record is a contact at all is decided last, on the finished fields,
 * because that depends on what the lookups found.
 */
import { fetchDataStrict } from "../../../../libs/fetch-data-strict.ts";
import type { AppleContact } from "./apple-contact.ts";
import { coreDataTimestampToDate } from "./apple-times.ts";
import { buildFullName, normalizeAppleLabel } from "./contact-names.ts";

interface ContactRow {
  readonly Z_PK: number;
  readonly ZUNIQUEID: string | null;
  readonly ZFIRSTNAME: string | null;
  readonly ZLASTNAME: string | null;
  readonly ZORGANIZATION: string | null;
  readonly ZNICKNAME: string | null;
  readonly ZJOBTITLE: string | null;
  readonly ZDEPARTMENT: string | null;
  readonly ZCREATIONDATE: number | null;
  readonly ZMODIFICATIONDATE: number | null;
}

interface PhoneRow {
  readonly ZOWNER: number;
  readonly ZFULLNUMBER: string;
  readonly ZLABEL: string | null;
}

interface EmailRow {
  readonly ZOWNER: number;
  readonly ZADDRESS: string;
  readonly ZLABEL: string | null;
}

const CONTACTS = {
  label: "macos contacts",
  query: `
    SELECT Z_PK, ZUNIQUEID, ZFIRSTNAME, ZLASTNAME, ZORGANIZATION, ZNICKNAME, ZJOBTITLE, ZDEPARTMENT,
      ZCREATIONDATE, ZMODIFICATIONDATE
    FROM ZABCDRECORD ORDER BY Z_PK`,
};
/**
 * Here and for e-mails, the comparison with '' also drops null, so the rows below can promise a
 * string.
 */
const PHONES = {
  label: "macos contact phones",
  query: `SELECT ZOWNER, ZFULLNUMBER, ZLABEL FROM ZABCDPHONENUMBER WHERE ZFULLNUMBER <> '' ORDER BY Z_PK`,
};
const EMAILS = {
  label: "macos contact emails",
  query: `SELECT ZOWNER, ZADDRESS, ZLABEL FROM ZABCDEMAILADDRESS WHERE ZADDRESS <> '' ORDER BY Z_PK`,
};

/** The contacts of one store of a Mac's address book. */
export function readMacOSContacts(storePath: string): AppleContact[] {
  const contacts = fetchDataStrict<ContactRow>(CONTACTS, storePath);
  // An empty store is done after one query; the tables of phones and e-mails aren't touched.
  if (contacts.length === 0) return [];
  // ZOWNER holds the Z_PK of a record, not its ZUNIQUEID, so the lookups below must go by Z_PK
  // even where `sourceId` is the other.
  const phones = Map.groupBy(fetchDataStrict<PhoneRow>(PHONES, storePath), ({ ZOWNER }) => ZOWNER);
  const emails = Map.groupBy(fetchDataStrict<EmailRow>(EMAILS, storePath), ({ ZOWNER }) => ZOWNER);
  // Z_PK stands in as the id only where ZUNIQUEID is null: a row with Z_PK 7 and no ZUNIQUEID
  // becomes "7".
  const read = contacts.map((row) => ({
    sourceId: row.ZUNIQUEID ?? String(row.Z_PK),
    firstName: row.ZFIRSTNAME ?? undefined,
    lastName: row.ZLASTNAME ?? undefined,
    fullName: buildFullName([row.ZFIRSTNAME, row.ZLASTNAME], row.ZORGANIZATION),
    nickname: row.ZNICKNAME ?? undefined,
    organization: row.ZORGANIZATION ?? undefined,
    jobTitle: row.ZJOBTITLE ?? undefined,
    department: row.ZDEPARTMENT ?? undefined,
    phones: (phones.get(row.Z_PK) ?? []).map(({ ZFULLNUMBER, ZLABEL }) => ({
      number: ZFULLNUMBER,
      label: normalizeAppleLabel(ZLABEL),
    })),
    emails: (emails.get(row.Z_PK) ?? []).map(({ ZADDRESS, ZLABEL }) => ({
      address: ZADDRESS.toLowerCase(),
      label: normalizeAppleLabel(ZLABEL),
    })),
    createdAt: coreDataTimestampToDate(row.ZCREATIONDATE),
    modifiedAt: coreDataTimestampToDate(row.ZMODIFICATIONDATE),
    original: { ...row },
  }));
  // Groups and accounts stand in the same table, without any of these.
  return read.filter(
    ({ fullName, nickname, phones, emails }) => fullName || nickname || phones.length + emails.length > 0,
  );
}
