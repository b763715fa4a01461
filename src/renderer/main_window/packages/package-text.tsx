/*
 * Turns the XML of one package part into a readable list of passages. `readPassages` takes the
 * handle, author, date and content out of each `source` element, and PackageText draws them with a
 * button that opens the cited place. Neighbours with the same author or date share one label.
 */
import type { ManifestCitation } from "../../../../shared/context-packages/package-manifest.ts";
import { formatDay } from "../formats/times.ts";
import { openResource } from "../routing/open-resource.ts";

interface PackageTextProps {
  /** A part of a package, as an AI gets it. */
  readonly text: string;
  /**
   * Keyed by handle, which is the `id` of the `source` element in the text.
   */
  readonly citations: Readonly<Record<string, ManifestCitation>>;
}

/** The passages with the handles by which an AI names them. Each leads to its place in the vault. */
export function PackageText({ text, citations }: PackageTextProps) {
  const passages = readPassages(text);
  // DOMParser reports malformed XML inside the document it returns and doesn't throw, so text in
  // which no `source` is found ends up here and is shown as it is.
  if (passages.length === 0) return <pre className="font-mono break-words whitespace-pre-wrap">{text}</pre>;
  // An author stands above the first passage of a run, a date below the last. With authors A, A, B
  // the names appear at the first and third passage; with days 1, 1, 2 the dates appear at the
  // second and third.
  return (
    <ol className="flex flex-col gap-5">
      {passages.map(({ handle, author, date, content }, index) => (
        <li key={handle} className="flex gap-4">
          <button
            type="button"
            title="Show it in the vault"
            aria-label={`Show ${handle} in the vault`}
            onClick={() => void openResource(citations[handle]?.uri ?? "")}
            className="mt-0.5 h-5 w-11 shrink-0 rounded bg-surface-2 text-xs font-medium text-text-secondary tabular-nums hover:bg-surface-3 hover:text-text-primary"
          >
            {handle}
          </button>
          <div className="min-w-0 flex-1">
            {author && author !== passages[index - 1]?.author && (
              <p dir="auto" className="mb-0.5 text-xs font-medium text-text-secondary">
                {author}
              </p>
            )}
            <p dir="auto" className="text-base break-words whitespace-pre-wrap">
              {content}
            </p>
            {date !== (passages[index + 1]?.date ?? "") && (
              <p className="mt-0.5 text-xs text-text-tertiary">{date}</p>
            )}
          </div>
        </li>
      ))}
    </ol>
  );
}

/**
 * Removes exactly six spaces from the start of each line, so a line indented by eight keeps two.
 */
const INDENT = /^ {6}/gm;
const IS_DAY = /^\d{4}-\d\d-\d\d$/;

function readPassages(text: string) {
  const root = new DOMParser().parseFromString(text, "application/xml");
  return [...root.querySelectorAll("source")].map((source) => {
    // Gives the first match in document order, or an empty string if there is none. A list such as
    // "content, evidence" therefore accepts either name.
    const textOf = (name: string) => source.querySelector(name)?.textContent ?? "";
    // Earlier packages have other names for them, and no authors.
    const date = source.getAttribute("date") ?? textOf("date");
    // Date.parse reads a bare day such as 2024-03-05 as midnight in UTC, which is still March 4 in
    // American time zones. With `T00:00` added it is midnight in local time. A missing date gives
    // NaN, which fails `time > 0` below and leaves the date empty.
    const time = Date.parse(IS_DAY.test(date) ? `${date}T00:00` : date);
    return {
      handle: source.id,
      author: textOf("author"),
      date: time > 0 ? formatDay(time) : "",
      content: textOf("content, evidence").replace(INDENT, "").trim(),
    };
  });
}
