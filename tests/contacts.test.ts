/*
 * Imports one contact from a vCard file through the window, as a person would, and checks how it
 * is shown. The card is written into the application's own data folder, and the import has to
 * report it before the contact is opened in the tree.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { PIXEL } from "../src/main/features/import-v2/plugins/word/testing/write-docx.ts";
import { beginImport } from "./support/begin-import.ts";
import { itForAda } from "./support/settled-in.ts";

const CARD = `BEGIN:VCARD
VERSION:3.0
FN:Bo Chen
NICKNAME:Bobo
TITLE:Baker
ORG:Mill
TEL;TYPE=CELL:+49 171 2345678
EMAIL;TYPE=HOME:bo@example.org
X-SKYPE:bo.bakes
ADR;TYPE=WORK:77;;1 Harbour Road;Bergen;;5003;Norway
BDAY:1985-04-12
NOTE:Brings bread on Fridays.
PHOTO;ENCODING=b;TYPE=PNG:${Buffer.from(PIXEL).toString("base64")}
END:VCARD
`;

itForAda(
  "A contact looks like a card, with its photo, numbers and addresses",
  async ({ application, ada }) => {
    const path = join(application.userDataFolder, "contacts.vcf");
    writeFileSync(path, CARD);
    await beginImport(ada, "vcf-contacts");
    await ada.fill("Files or folder", path);
    await ada.click("button", "Import");
    await ada.read("Added 1 contact");

    await ada.press("Control+3");
    await ada.click("treeitem", /^Bo Chen/);
    await ada.find("button", "Show Photo of Bo Chen large");
    await ada.see("Bobo");
    await ada.see("Baker, Mill");
    await ada.see("+49 171 2345678");
    await ada.find("link", "bo@example.org");
    // The parts of the address are joined with commas. The first one, 77, gets "P.O. Box" before
    // it, and the empty second and fifth parts leave no stray commas behind.
    await ada.see("P.O. Box 77, 1 Harbour Road, Bergen, 5003, Norway");
    await ada.see("bo.bakes");
  },
);
