import { useQuery } from "@tanstack/react-query";
import type { ReactNode } from "react";
import { notify } from "../../notifications/notify.ts";
import { explainProblem } from "../../problems/explain-problem.ts";
import { useAccount } from "../../queries/account.ts";
import { QueryFamily } from "../../queries/query-family.ts";
import { placeOfBlock } from "../../reading/place-of-block.ts";
import { useContentScope } from "../content-scope.ts";
import { findBlock } from "./find-block.ts";
import { type InternalAddress, readInternalAddress } from "./internal-address.ts";

interface InternalLinkProps {
  readonly target: InternalAddress;
  readonly text: string;
  readonly children: ReactNode;
}

/** Leads to another place of the same source. */
export function InternalLink({ target, text, children }: InternalLinkProps) {
  const scope = useContentScope();
  if (!scope) return children;
  const follow = async () => {
    try {
      const block = await findBlock(scope, target, text);
      if (block) window.location.hash = placeOfBlock(block);
      else notify("info", `“${text}” is not in this source.`);
    } catch (error) {
      notify("error", `The link could not be followed. ${explainProblem(error).reason}`);
    }
  };
  return (
    <button type="button" className="content-internal" title={`Go to “${text}”`} onClick={follow}>
      {children}
    </button>
  );
}

/** Another block, in the place of the reference to it. */
export function BlockReference({ address, source }: { address: string; source: string }) {
  const target = readInternalAddress(address);
  const scope = useContentScope();
  const isShown = useAccount().settings.renderBlockRefs !== false;
  const { data: block } = useQuery({
    queryKey: [QueryFamily.CONTENT, scope?.vaultId, "reference", scope?.datastoreId, address],
    enabled: isShown && scope !== null && target !== undefined,
    queryFn: () => findBlock(scope!, target!),
  });
  if (!target) return source;
  const text = block?.content || source;
  return (
    <InternalLink target={target} text={text}>
      {text}
    </InternalLink>
  );
}
