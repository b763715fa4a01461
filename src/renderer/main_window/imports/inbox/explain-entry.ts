import { type Refusal, refuseFile, tellBesideButton } from "../../../../../shared/imports/refusal.ts";
import type { InboxEntry } from "../../../../../shared/inbox/inbox-status.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { explainDocument, withoutPreamble } from "../describe-end.ts";
import { nameOfPath } from "../recognise-export.ts";

const HARMFUL = "as archives do that mean harm. Get it anew from where it comes from.";

/** Several kinds of sources come in such files, and their content has not told enough. */
const UNDECIDED = /^a bare \.json|no export that is known|^unsupported extension "(?:\.csv|\(none\))"/;

const PART = /one part of an export/;
/** Some tell nothing but their name: "light_metadata-000.zip". */
const NAME_OF_PART = /^[a-z_]+-\d{3}(?: ?\(\d+\))?\.zip$/i;

const isPart = ({ reason }: Pick<InboxEntry, "reason">): boolean => PART.test(reason ?? "");

/** What stands in the record of a file, and what it means for a person. */
const REASONS: readonly (readonly [reason: RegExp, explanation: string])[] = [
  [/the archive is empty|no extractable files/, "There is nothing in it. Download it again."],
  [UNDECIDED, "Its name doesn’t tell what it is. Import it yourself."],
  [/unsafe entry path/, `It would write files elsewhere on this computer, ${HARMFUL}`],
  [/beyond all measure/, `It would take up far more room than an export does, ${HARMFUL}`],
  [PART, "It is one part of an export. Import it yourself, and the others here come with it."],
  [/several exports/, "It holds several exports. Import it yourself, and each becomes a source."],
  [
    /encrypted or corrupt|Cannot open archive|^detection error/,
    "It is damaged, or protected by a password. Download it again, or unpack it yourself.",
  ],
  [/^interrupted$/, "Kestrune was closed before it was imported."],
  [/queue (?:is )?full/, "Too many others were waiting already."],
  [/^Import cancelled$/, "Its import was cancelled."],
  [/free disk space/, "There is too little room on the disk to unpack it."],
  [/^The file is no longer there/, "It is no longer in the inbox."],
  [/^The file has changed since/, "It was changed meanwhile, and counts as a new file."],
];

/** Why a file was not imported, and what helps where it can't simply be tried again. */
export function explainEntry(entry: Pick<InboxEntry, "reason" | "path">): string {
  const { reason } = entry;
  const text = reason ?? "";
  const explanation = REASONS.find(([pattern]) => pattern.test(text))?.[1];
  if (explanation) return explanation;
  const refusal = findRefusal(entry);
  if (refusal) return tellBesideButton(refusal);
  return explainDocument(text) ?? explainBriefly(new Error(withoutPreamble(text)));
}

/** For a file of a kind that nothing reads by itself. */
export const findRefusal = (entry: Pick<InboxEntry, "reason" | "path">): Refusal | undefined =>
  !needsPerson(entry) && entry.reason?.startsWith("unsupported extension")
    ? refuseFile(nameOfPath(entry.path))
    : undefined;

/** Whether only a person can say what it is, or what is to become of it. */
export const needsPerson = ({ reason }: Pick<InboxEntry, "reason">): boolean =>
  [UNDECIDED, PART, /several exports/].some((pattern) => pattern.test(reason ?? ""));

/** The paths of all that one import is to take: a part of an export comes with the others. */
export function listTogether(entry: InboxEntry, entries: readonly InboxEntry[]): readonly string[] {
  const isOfExport = NAME_OF_PART.test(nameOfPath(entry.path)) && entries.some(isPart);
  if (!isPart(entry) && !isOfExport) return [entry.path];
  return entries
    .filter((each) => needsPerson(each) && NAME_OF_PART.test(nameOfPath(each.path)))
    .map(({ path }) => path);
}

const MOST_NAMED = 3;

interface ToldEntry {
  readonly entry: InboxEntry;
  /** Whether it stands for others that are refused for the same reason. */
  readonly hasAlike: boolean;
}

/** There may be thousands of photos, for which there is nothing to do. */
export function joinAlike(entries: readonly InboxEntry[]): readonly ToldEntry[] {
  const refused = entries.filter((entry) => entry.status === "unsupported" && !needsPerson(entry));
  const byReason = Map.groupBy(refused, ({ reason }) => reason);
  return entries.flatMap((entry) => {
    const alike = byReason.get(entry.reason) ?? [];
    const hasAlike = alike.length > MOST_NAMED && alike.includes(entry);
    return hasAlike && entry !== alike[0] ? [] : [{ entry, hasAlike }];
  });
}
