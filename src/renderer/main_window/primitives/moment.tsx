import type { ReactNode } from "react";
import { formatAgo, formatMoment } from "../formats/times.ts";

interface MomentProps {
  readonly at: number | Date;
  readonly className?: string;
  /** How it is written: how long ago, unless given. */
  readonly children?: ReactNode;
}

/** When something was. Its tooltip is exact. Nothing where damaged data tells no time. */
export function Moment({ at, className, children }: MomentProps) {
  const time = new Date(at);
  if (Number.isNaN(time.getTime())) return null;
  return (
    <time dateTime={time.toISOString()} title={formatMoment(time)} className={className}>
      {children ?? formatAgo(time)}
    </time>
  );
}
