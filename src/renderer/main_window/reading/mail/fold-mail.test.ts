/*
 * Checks what `foldMail` closes in a mail and where it lists the files, and what tree
 * `drawPlainMail` leads to. The helper `fold` builds the rows of a mail from its paragraphs and
 * returns the `aside` of each.
 */
import { expect, it, vi } from "vitest";
import { toContentTree } from "../../content/content-tree.ts";
import { storedRows } from "../document/testing/stored-rows.ts";
import { drawPlainMail } from "./draw-plain-mail.ts";
import { foldMail } from "./fold-mail.ts";

// Vitest lifts this above the imports, so the modules load with a bridge that reaches nothing.
vi.mock("../../bridge/ask.ts", () => ({ ask: vi.fn() }));

/**
 * With 12 lines it is over the 10 from which a quote before an answer stays closed. Shorter ones
 * are left open there.
 */
const LONG_QUOTE = Array.from({ length: 12 }, (_, line) => `> Line ${line}`).join("\n");

/** Each paragraph with what closes it, if anything does. */
function fold(paragraphs: readonly string[], subject = "Re: Ferries") {
  const mail = { entity: { type: "Email", properties: { subject } } };
  const rows = storedRows([
    [0, subject, mail],
    [1, subject],
    ...paragraphs.map((text) => [2, text] as const),
  ]);
  // The first two rows are the mail and its envelope, so what is left matches the paragraphs one
  // to one.
  return foldMail(rows)
    .slice(2)
    .map((row) => row!.aside);
}

const QUOTE = "Quoted text";
const SIGNATURE = "Signature";

// Each case has its paragraphs and then one expected value for each. In "both", the signature
// lasts over "Ann" but gives way to the quote below it.
it.each([
  ["what is quoted below an answer", ["Yes.", "Am 3. Mai 2020 schrieb Bo:", "> Well?"], [null, QUOTE, QUOTE]],
  ["a long quote before an answer", [LONG_QUOTE, "Yes."], [QUOTE, null]],
  [
    "no question that is answered line by line",
    ["> One?", "Yes.", "> Two?", "No."],
    [null, null, null, null],
  ],
  ["a signature", ["Yes.", "-- \nAnn", "Example Ltd"], [null, SIGNATURE, SIGNATURE]],
  ["both", ["Yes.", "-- \nAnn", "> Well?"], [null, SIGNATURE, QUOTE]],
  [
    "the whole mail that some programs append",
    ["Yes.", "_____\n**From:** Bo\n**Sent:** Monday\nTo: Ann", "Well?", "-- \nBo"],
    [null, QUOTE, QUOTE, QUOTE],
  ],
  [
    "no mail that Gmail passes on",
    ["Look", "---------- Forwarded message ---------\nFrom: Bo\nDate: Monday\nTo: Ann", "Well?"],
    [null, null, null],
  ],
  ["nothing where all is quoted", ["> Well?"], [null]],
  ["no text with a colon", ["You need 2 things:", "Time"], [null, null]],
  ["no text below a line", ["News", "-----\nToday", "Rain"], [null, null, null]],
])("closes %s", (_what, paragraphs, expected) => {
  expect(fold(paragraphs)).toEqual(expected);
});

it("leaves open what is passed on", () => {
  // The subject takes the place of the default "Re: Ferries". Nothing is closed here, although a
  // line announces an original message.
  expect(fold(["Look", "-----Original Message-----", "Well?"], "FW: Ferries")).toEqual([null, null, null]);
});

it("lists the files of a mail at its top", () => {
  const file = { type: "media", attributes: { source: "metadata", filename: "a.txt" } };
  const rows = storedRows([
    [0, "Ferries", { entity: { type: "Email" } }],
    [1, "Ferries"],
    [2, "a.txt", {}, 0, [file]],
  ]);
  // The envelope between the two is skipped. The file's row hands its attachments to the mail and
  // turns silent, so that the file isn't shown twice.
  const [mail, , attachment] = foldMail(rows);
  expect(mail!.attachments).toEqual([file.attributes]);
  expect(attachment).toMatchObject({ attachments: [], isSilent: true });
});

it("draws quoted lines as quotes within each other, and closes a signature right below the text", () => {
  const element = (type: string, ...children: unknown[]) => expect.objectContaining({ type, children });
  const paragraph = (text: string) => element("paragraph", text);
  // The lone ">" ends a paragraph but not its quote, which is why "Three" returns to the same
  // outer quote after "Two". Below the signature, the quote lies within the callout.
  const text = "Bo:\n> One\n> more\n>\n>> Two\n> Three\nAnn\n-- \nAnn Lee\n> Example Ltd";
  expect(toContentTree(drawPlainMail(text))).toEqual([
    paragraph("Bo:"),
    element(
      "blockquote",
      paragraph("One\nmore"),
      element("blockquote", paragraph("Two")),
      paragraph("Three"),
    ),
    paragraph("Ann"),
    element("callout", paragraph("Ann Lee"), element("blockquote", paragraph("Example Ltd"))),
  ]);
});
