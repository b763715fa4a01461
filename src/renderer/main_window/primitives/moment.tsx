import type { ReactNode } from "react";
import { formatAgo, formatMoment } from "../formats/times.ts";

interface MomentProps {
  readonly at: number | Date;
  readonly className?: string;
  /** How it is written: how long ago, unless given. */
  readonly children?: ReactNode;
}

/** When something was. Its tooltip is exact. */
export const Moment = ({ at, className, children = formatAgo(at) }: MomentProps) => (
  <time dateTime={new Date(at).toISOString()} title={formatMoment(at)} className={className}>
    {children}
  </time>
);
