/*
 * Shows the verdict on how well the vault matches the source, with the losses and the counts
 * folded below it. The result is queried for the import in the evaluation context, turned into
 * sentences and numbers by describeQuality, and then laid out. As long as there is no result, or
 * none that allows a verdict, nothing is rendered.
 */
import { useQuery } from "@tanstack/react-query";
import type { ReactNode } from "react";
import { FidelityIpcChannel } from "../../../../shared/channels/fidelity.ts";
import { ask } from "../bridge/ask.ts";
import { countOf, formatCount } from "../formats/numbers.ts";
import { QueryFamily } from "../queries/query-family.ts";
import { useVault } from "../queries/vault-context.ts";
import { describeQuality } from "./describe-quality.ts";
import { useEvaluation } from "./evaluation-context.ts";
import { Findings } from "./findings.tsx";

/**
 * Limits the list, not the verdict, which rests on all losses.
 */
const MOST_SHOWN = 20;
/** More are shown only to those who ask. */
const FEW = 5;

interface ImportQualityProps {
  /** What the importer has counted itself, such as "notes". */
  readonly alreadyTold: string | undefined;
}

/** How the vault holds up against the source. That is found out after an import, and appears by itself. */
export function ImportQuality({ alreadyTold }: ImportQualityProps) {
  // Only the data is read, so a pending query and a failed one look the same: the section is
  // absent.
  const { data: result } = useImportQuality();
  const quality = result && describeQuality(result, alreadyTold);
  if (!quality) return null;
  const { verdict, counts, losses, omissions } = quality;
  // With 23 losses, 20 are listed and the rest is "3 other things". It is zero or negative when
  // all fit, hence the check before it is shown.
  const rest = losses.length - MOST_SHOWN;
  return (
    <div>
      <Findings findings={[verdict]} note={omissions.join(" ")} />
      {losses.length > 0 && (
        <Folded title="What is missing or differs" isOpen={losses.length <= FEW}>
          <ul className="flex list-disc flex-col gap-1.5 pl-5">
            {losses.slice(0, MOST_SHOWN).map((text) => (
              <li key={text} className="break-words">
                {text}
              </li>
            ))}
            {rest > 0 && <li>And {countOf(rest, "other thing")}.</li>}
          </ul>
        </Folded>
      )}
      {counts.length > 0 && (
        <Folded title="What was counted">
          <div className="overflow-x-auto">
            <table className="text-left">
              <thead className="text-text-secondary">
                <tr>
                  {["", "In the source", "Found in the vault"].map((title) => (
                    <th key={title} scope="col" className="pr-6 pb-2 font-normal last:pr-0">
                      {title}
                    </th>
                  ))}
                </tr>
              </thead>
              <tbody>
                {counts.map(({ name, inSource, inVault }) => (
                  <tr key={name}>
                    <th scope="row" className="pr-6 pb-2 font-normal text-text-secondary">
                      {name}
                    </th>
                    <td className="pr-6 pb-2 tabular-nums">{formatCount(inSource)}</td>
                    <td className="pb-2 tabular-nums">{formatCount(inVault)}</td>
                  </tr>
                ))}
              </tbody>
            </table>
          </div>
        </Folded>
      )}
    </div>
  );
}

interface FoldedProps {
  readonly title: string;
  readonly isOpen?: boolean;
  readonly children: ReactNode;
}

/**
 * isOpen sets how the element starts; the browser handles the clicks. Five losses start unfolded,
 * six start folded, and the counts start folded as they pass nothing.
 */
const Folded = ({ title, isOpen = false, children }: FoldedProps) => (
  <details open={isOpen} className="mt-2.5 ml-6.5">
    <summary className="w-fit cursor-pointer rounded text-text-secondary hover:text-text-primary">
      {title}
    </summary>
    <div className="mt-3">{children}</div>
  </details>
);

/**
 * Needs both the vault and the evaluation context around it.
 */
function useImportQuality() {
  const { id: vaultId } = useVault();
  const { datastoreGuid, importId } = useEvaluation().report;
  // The key names the vault, the datastore and the import, so a cached result cannot appear under
  // another import. CONTENT comes first, so invalidating that family by prefix reaches this query
  // too.
  return useQuery({
    queryKey: [QueryFamily.CONTENT, vaultId, "fidelity", datastoreGuid, importId],
    queryFn: async () => {
      // The import's id goes out as operationCorrelationId, and the answer is unwrapped so that
      // the cache holds the bare result.
      return (
        await ask(FidelityIpcChannel.GET_RESULTS, {
          vaultId,
          datastoreGuid,
          operationCorrelationId: importId,
        })
      ).result;
    },
  });
}
