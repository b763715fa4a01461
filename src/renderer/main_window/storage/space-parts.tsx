/*
 * Draws sizes as a bar of coloured segments and as a list with the same colours. The caller's
 * numbers are joined with a fixed table of labels and colours, and both views are built from that
 * one result, so they agree in parts and order.
 */
import { formatBytes } from "../../../../shared/format-bytes.ts";
import { cx } from "../primitives/cx.ts";

/** What the files of a vault are for. */
const PARTS = {
  texts: { label: "Entries and their search", color: "bg-chart-primary" },
  vectors: { label: "Search by meaning", color: "bg-chart-violet" },
  attachments: { label: "Pictures and other files", color: "bg-chart-info" },
  archives: { label: "Copies of what you imported", color: "bg-chart-accent" },
  history: { label: "History", color: "bg-chart-secondary" },
  replaced: { label: "Old databases", color: "bg-text-tertiary" },
  deleted: { label: "Files of deleted sources", color: "bg-chart-purple" },
};

interface SpacePartsProps {
  /**
   * Gets the sum of the parts that are shown, so callers need not add them up themselves.
   */
  readonly title?: (totalBytes: number) => string;
  /**
   * A part may be left out, and its key must be one of the table's. The order of the keys in this
   * object is the order on the screen, not that of the table.
   */
  readonly bytesOf: Partial<Record<keyof typeof PARTS, number>>;
}

/** What makes up a size, as a bar and in numbers. */
export function SpaceParts({ title, bytesOf }: SpacePartsProps) {
  // Parts of 0 bytes are dropped, so they get neither a segment nor a row. Without this the
  // minimum width would still draw them as a thin line.
  const shown = Object.entries(bytesOf).flatMap(([part, bytes]) =>
    bytes > 0 ? [{ ...PARTS[part as keyof typeof PARTS], bytes }] : [],
  );
  // Segments grow by their bytes, so the total isn't needed for the bar: 300 and 100 bytes fill
  // about three quarters and one quarter.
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
