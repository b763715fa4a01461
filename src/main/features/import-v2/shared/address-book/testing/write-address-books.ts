/*
 * Builds small SQLite databases with the tables and columns that the readers of address books
 * query. Both writers hand a function to `writeDatabase`, which opens the file, lets it be filled
 * and closes it again. Within such a function the tables come first, since SQLite prepares a
 * statement only against tables that exist, and a card comes before its phones and e-mails, which
 * refer to it by its row number.
 */
import { mkdirSync } from "node:fs";
import { dirname } from "node:path";
import Database from "better-sqlite3";

export interface AddressBookCard {
  readonly id: string;
  readonly first?: string;
  readonly last?: string;
  readonly organization?: string;
  readonly phones?: readonly string[];
  readonly emails?: readonly string[];
  /** Seconds since the beginning of 2001. */
  readonly modified?: number;
}

/** A store of a Mac's address book, with a group among its contacts. */
export function writeMacOSStore(path: string, cards: readonly AddressBookCard[]): void {
  writeDatabase(path, (database) => {
    // The group is inserted first and gets Z_PK 1, so the first card gets 2. It has neither name,
    // phone nor e-mail, which is how readMacOSContacts tells it from a contact.
    database.exec(`
      CREATE TABLE Z_PRIMARYKEY (Z_ENT INTEGER PRIMARY KEY, Z_NAME VARCHAR);
      INSERT INTO Z_PRIMARYKEY (Z_NAME) VALUES ('ABCDEmailAddress'), ('ABCDPhoneNumber'), ('ABCDRecord');
      CREATE TABLE ZABCDRECORD (Z_PK INTEGER PRIMARY KEY, ZUNIQUEID VARCHAR, ZFIRSTNAME VARCHAR,
        ZLASTNAME VARCHAR, ZORGANIZATION VARCHAR, ZNICKNAME VARCHAR, ZJOBTITLE VARCHAR, ZDEPARTMENT VARCHAR,
        ZCREATIONDATE TIMESTAMP, ZMODIFICATIONDATE TIMESTAMP);
      CREATE TABLE ZABCDPHONENUMBER (Z_PK INTEGER PRIMARY KEY, ZOWNER INTEGER, ZFULLNUMBER VARCHAR, ZLABEL VARCHAR);
      CREATE TABLE ZABCDEMAILADDRESS (Z_PK INTEGER PRIMARY KEY, ZOWNER INTEGER, ZADDRESS VARCHAR, ZLABEL VARCHAR);
      INSERT INTO ZABCDRECORD (ZUNIQUEID) VALUES ('group:ABGroup')`);
    const addCard = database.prepare(`
      INSERT INTO ZABCDRECORD (ZUNIQUEID, ZFIRSTNAME, ZLASTNAME, ZORGANIZATION, ZMODIFICATIONDATE)
      VALUES (?, ?, ?, ?, ?)`);
    // NULL for the key lets SQLite count. Phones get a label in Apple's marks and e-mails get
    // none, so that readers meet both cases.
    const addPhone = database.prepare("INSERT INTO ZABCDPHONENUMBER VALUES (NULL, ?, ?, '_$!<Mobile>!$_')");
    const addEmail = database.prepare("INSERT INTO ZABCDEMAILADDRESS VALUES (NULL, ?, ?, NULL)");
    for (const { id, first, last, organization, phones = [], emails = [], modified } of cards) {
      // Fields that a card leaves out are undefined, which better-sqlite3 stores as NULL.
      const owner = addCard.run(id, first, last, organization, modified).lastInsertRowid;
      for (const phone of phones) addPhone.run(owner, phone);
      for (const email of emails) addEmail.run(owner, email);
    }
  });
}

/** The address book in the backup of a phone, which counts its cards itself. */
export function writeBackupAddressBook(path: string, cards: readonly Omit<AddressBookCard, "id">[]): void {
  writeDatabase(path, (database) => {
    // ABMultiValueLabel declares no key, so its single row has the implicit ROWID 1. That is the
    // label which the phones below name.
    database.exec(`
      CREATE TABLE ABPerson (ROWID INTEGER PRIMARY KEY, First TEXT, Last TEXT, Middle TEXT, Organization TEXT,
        Department TEXT, JobTitle TEXT, Nickname TEXT, CreationDate INTEGER, ModificationDate INTEGER);
      CREATE TABLE ABMultiValue (UID INTEGER PRIMARY KEY, record_id INTEGER, property INTEGER, label INTEGER, value TEXT);
      CREATE TABLE ABMultiValueLabel (value TEXT);
      INSERT INTO ABMultiValueLabel VALUES ('_$!<WorkFAX>!$_')`);
    const addCard = database.prepare(
      "INSERT INTO ABPerson (First, Last, Organization, ModificationDate) VALUES (?, ?, ?, ?)",
    );
    const addValue = database.prepare("INSERT INTO ABMultiValue VALUES (NULL, ?, ?, ?, ?)");
    for (const { first, last, organization, phones = [], emails = [], modified } of cards) {
      const owner = addCard.run(first, last, organization, modified).lastInsertRowid;
      // 3 and 4 are the property numbers by which readBackupContacts finds phones and e-mails.
      for (const phone of phones) addValue.run(owner, 3, 1, phone);
      for (const email of emails) addValue.run(owner, 4, null, email);
      // Neither a phone nor an e-mail: each card has one such entry, which the reader has to pass
      // over.
      addValue.run(owner, 22, null, "https://example.com");
    }
  });
}

function writeDatabase(path: string, fill: (database: Database.Database) => void): void {
  // SQLite creates the file, but not the folders above it.
  mkdirSync(dirname(path), { recursive: true });
  const database = new Database(path);
  // The file is closed even if filling it fails, and the error still reaches the caller.
  try {
    fill(database);
  } finally {
    database.close();
  }
}
