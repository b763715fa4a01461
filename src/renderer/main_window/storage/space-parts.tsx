import { formatBytes } from "../formats/numbers.ts";
import { cx } from "../primitives/cx.ts";

interface SpacePartsProps {
  readonly title?: (totalBytes: number) => string;
  readonly parts: readonly { readonly label: string; readonly bytes: number }[];
}

const COLORS = [
  "bg-chart-primary",
  "bg-chart-info",
  "bg-chart-accent",
  "bg-chart-violet",
  "bg-chart-secondary",
];

/** What makes up a size, as a bar and in numbers. */
export function SpaceParts({ title, parts }: SpacePartsProps) {
  const shown = parts
    .map((part, index) => ({ ...part, color: COLORS[index] }))
    .filter(({ bytes }) => bytes > 0);
  const total = shown.reduce((sum, { bytes }) => sum + bytes, 0);
  return (
    <div>
      {title && <p className="mb-2.5">{title(total)}</p>}
      <div aria-hidden className="mb-3 flex h-2 gap-px overflow-hidden rounded-full bg-surface-3">
        {shown.map(({ label, bytes, color }) => (
          <div key={label} className={cx("min-w-px", color)} style={{ flexGrow: bytes }} />
        ))}
      </div>
      <dl className="flex flex-col gap-1">
        {shown.map(({ label, bytes, color }) => (
          <div key={label} className="flex items-baseline gap-2.5">
            <span aria-hidden className={cx("size-2 shrink-0 rounded-full", color)} />
            <dt className="min-w-0 flex-1 text-text-secondary">{label}</dt>
            <dd className="tabular-nums">{formatBytes(bytes)}</dd>
          </div>
        ))}
      </dl>
    </div>
  );
}
