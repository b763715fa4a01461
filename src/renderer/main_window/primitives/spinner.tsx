/*
 * Draws a turning icon, hidden from screen readers, sized by default.
 */
import { LoaderCircle } from "lucide-react";
import { cx } from "./cx.ts";

export const Spinner = ({ className }: { className?: string }) => (
  <LoaderCircle aria-hidden className={cx("size-4 shrink-0 animate-spin", className)} />
);
