/*
 * Lists what the signed-in user has agreed to, one row for each assistant and place, with a button
 * that takes the whole row back. GivenConsents filters the receipts and groups them; GivenConsent
 * puts a group into words and revokes its receipts. Both stand on the same consents query: the
 * parent reads the list, and the row only borrows refetch, whose new list is what makes a revoked
 * row disappear.
 */
import { useMutation, useQuery } from "@tanstack/react-query";
import type { ProviderInstance } from "../../../../../../shared/external-agent/provider-instance.ts";
import type { ConsentReceipt } from "../../../../../main/services/external-agent/consent/consent-receipt.ts";
import { formatDay } from "../../../formats/times.ts";
import { notify } from "../../../notifications/notify.ts";
import { consentsQuery, isGiven, kindOf, revokeConsent } from "../../../outside-assistants/consents.ts";
import { Button } from "../../../primitives/button.tsx";
import { explainBriefly } from "../../../problems/explain-problem.ts";
import { useAccount } from "../../../queries/account.ts";
import { useVaults } from "../../../queries/vaults.ts";
import { hrefTo } from "../../../routing/route.ts";
import { SettingRow } from "../../setting-list.tsx";

interface GivenConsentsProps {
  readonly assistants: readonly ProviderInstance[];
}

/** What the user has agreed to, where it can be taken back. */
export function GivenConsents({ assistants }: GivenConsentsProps) {
  const { id: userId } = useAccount().user;
  // Until there is an answer the list is empty, and the component renders nothing.
  const { data: receipts = [] } = useQuery(consentsQuery);
  const given = receipts.filter((receipt) => receipt.userId === userId && isGiven(receipt));
  // The key is JSON text because a Map compares arrays by identity, and equal places would never
  // meet. The thread counts only for the scope "thread". Receipts for assistant "a" and vault "v"
  // from threads "t1" and "t2" stay apart with that scope, but with another one both get the key
  // ["a","v",false] and share a row.
  const byPlace = Map.groupBy(given, ({ externalRuntimeInstanceId, vaultId, threadId, scope }) =>
    JSON.stringify([externalRuntimeInstanceId, vaultId, scope === "thread" && threadId]),
  );
  // Map.groupBy makes no empty groups, so the first receipt is there. If the assistant isn't in
  // the list, its row still appears under a general name, and the consent can still be taken back.
  return [...byPlace].map(([place, together]) => (
    <GivenConsent
      key={place}
      receipts={together}
      name={
        assistants.find(({ id }) => id === together[0]!.externalRuntimeInstanceId)?.displayName ??
        "An assistant"
      }
    />
  ));
}

interface GivenConsentProps {
  /** All for the same assistant and place. */
  readonly receipts: readonly ConsentReceipt[];
  readonly name: string;
}

function GivenConsent({ receipts, name }: GivenConsentProps) {
  // Disabled, so that a row doesn't start a fetch of its own when it mounts. Calling refetch works
  // all the same.
  const { refetch } = useQuery({ ...consentsQuery, enabled: false });
  const { data: vaults = [] } = useVaults(useAccount().user.id);
  // The first receipt speaks for the group. The grouping key makes the vault agree among them, and
  // the thread as well where the scope is "thread"; the date shown is that of the first receipt.
  const { vaultId, threadId, scope, grantedAt } = receipts[0]!;
  const vault = vaults.find(({ id }) => id === vaultId)?.name ?? "a vault";
  const kinds = receipts.map(kindOf);
  const revoking = useMutation({
    // Revokes one receipt after another and then waits for the new list, so the button stays busy
    // until the list has been asked for again.
    mutationFn: async () => {
      for (const receipt of receipts) await revokeConsent(receipt);
      await refetch();
    },
    onError: (error) => notify("error", `It could not be taken back. ${explainBriefly(error)}`),
  });
  return (
    <div>
      <SettingRow
        label={kinds.includes("data_egress") ? `${name} may read for its answers` : `You trust ${name}`}
        hint={
          <>
            {scope === "thread" ? (
              <a href={hrefTo(`/ask/${threadId}`)} className="text-text-link underline underline-offset-2">
                In one conversation
              </a>
            ) : (
              `In all conversations of “${vault}”`
            )}
            , since {formatDay(grantedAt)}
            {kinds.length > 1 && ". You trust the program on this computer."}
          </>
        }
      >
        <Button
          busy={revoking.isPending}
          onClick={() => revoking.mutate()}
          aria-label={`Take back what ${name} may do`}
        >
          Take back
        </Button>
      </SettingRow>
    </div>
  );
}
