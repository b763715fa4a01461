import type { ReactNode } from "react";

interface TextWithActionsProps {
  readonly children: ReactNode;
  readonly actions: ReactNode;
}

/** Its buttons stand beside a text, or below it where there is too little room. */
export const TextWithActions = ({ children, actions }: TextWithActionsProps) => (
  <div className="flex min-w-0 flex-1 flex-wrap items-center gap-x-3 gap-y-1.5">
    <div className="min-w-0 flex-[1_1_9rem]">{children}</div>
    {actions}
  </div>
);
