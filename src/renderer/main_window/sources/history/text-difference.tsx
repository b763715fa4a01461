import type { TextPart } from "../../../../main/services/datastore/review/text-part.ts";
import { withoutOverrides } from "../../content/content-tree.ts";
import { formatCount } from "../../formats/numbers.ts";
import { cx } from "../../primitives/cx.ts";

interface TextDifferenceProps {
  readonly parts: readonly TextPart[];
  readonly className?: string;
}

const MARKS = {
  old: "rounded-xs bg-accent-destructive/12 text-error-foreground line-through decoration-error-foreground/45",
  new: "rounded-xs bg-success text-success-foreground no-underline",
};

/** The old text and the new one: beside each other where there is room, else in one. */
export const TextDifference = ({ parts }: TextDifferenceProps) => (
  <>
    <div className="hidden grid-cols-2 gap-4 @3xl:grid">
      <Side title="Before" parts={parts.filter(({ kind }) => kind !== "new")} />
      <Side title="After" parts={parts.filter(({ kind }) => kind !== "old")} />
    </div>
    <Parts parts={parts} className="@3xl:hidden" />
  </>
);

const Side = ({ title, parts }: { title: string; parts: readonly TextPart[] }) => (
  <div className="min-w-0">
    <p className="text-xs text-text-tertiary">{title}</p>
    <Parts parts={parts} />
  </div>
);

/** A text whose differences are marked, as it was written. */
export const Parts = ({ parts, className }: TextDifferenceProps) => (
  <p dir="auto" className={cx("wrap-anywhere whitespace-pre-wrap", className)}>
    {parts.map((part, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a text never change
      <Part key={index} part={part} />
    ))}
  </p>
);

/** For texts that are new or gone as a whole: something else says so. */
export const withoutMarks = (parts: readonly TextPart[]): readonly TextPart[] =>
  parts.map((part) => (part.kind === "gap" ? part : { ...part, kind: "same" }));

function Part({ part }: { part: TextPart }) {
  if (part.kind === "gap") {
    return (
      <span
        title={`${formatCount(part.length)} characters are left out`}
        className="mx-1 rounded bg-surface-2 px-1 text-text-tertiary select-none"
      >
        …
      </span>
    );
  }
  const text = withoutOverrides(part.text);
  if (part.kind === "same") return text;
  return part.kind === "old" ? (
    <del className={MARKS.old}>{text}</del>
  ) : (
    <ins className={MARKS.new}>{text}</ins>
  );
}
