/*
 * Draws a button that searches the current source for the block an address means, then moves the
 * window there by setting its hash. The scope and two contexts take part: without a scope, or
 * where InLinkContext is set, the children stand in a plain span that can't be clicked.
 */
import { type MouseEvent, type ReactNode, use } from "react";
import { notify } from "../../notifications/notify.ts";
import { explainProblem } from "../../problems/explain-problem.ts";
import { placeOfBlock } from "../../reading/place-of-block.ts";
import { useContentScope } from "../content-scope.ts";
import { findBlock } from "./find-block.ts";
import { findClicked } from "./find-clicked.ts";
import { InLinkContext } from "./in-link-context.ts";
import type { InternalAddress } from "./internal-address.ts";
import { LeadAgainContext } from "./lead-again-context.ts";

interface InternalLinkProps {
  readonly target: InternalAddress;
  readonly text: string;
  readonly className?: string;
  readonly children: ReactNode;
}

/** Leads to another place of the same source. */
export function InternalLink({ target, text, className = "content-internal", children }: InternalLinkProps) {
  const scope = useContentScope();
  const leadAgain = use(LeadAgainContext);
  if (use(InLinkContext) || !scope) return <span className={className}>{children}</span>;
  const follow = async (event: MouseEvent) => {
    // Clicks bubble up from the children. One that findClicked assigns to another element than
    // this button is left to that element.
    if (findClicked(event) !== event.currentTarget) return;
    const { hash } = window.location;
    try {
      const block = await findBlock(scope, target, text);
      // Whoever has gone elsewhere meanwhile stays there.
      if (window.location.hash !== hash) return;
      if (!block) return notify("info", `“${text}” is not in this source.`);
      const place = placeOfBlock(block);
      // Setting the hash to the value it has already fires no hashchange, so a place that the
      // address names already needs leadAgain instead.
      if (place === hash) leadAgain(block._id);
      else window.location.hash = place;
    } catch (error) {
      notify("error", `The link could not be followed. ${explainProblem(error).reason}`);
    }
  };
  return (
    <button type="button" className={className} title={`Go to “${text}”`} onClick={follow}>
      {children}
    </button>
  );
}
