/*
 * Lists the outside assistants, with a skeleton while nothing has arrived and a problem with a
 * retry if loading failed without a list. Once a list is there, it stays on show even if a later
 * load fails, because the problem needs an error and a missing list. Below the rows come the
 * explanation of what the assistants may do and the consents, for which GivenConsents takes the
 * display names from the same list.
 */
import { useOutsideAssistants } from "../../../outside-assistants/use-outside-assistants.ts";
import { Skeleton } from "../../../primitives/skeleton.tsx";
import { Problem } from "../../../problems/problem.tsx";
import { hrefTo } from "../../../routing/route.ts";
import { SettingGroup, SettingRow } from "../../setting-list.tsx";
import { AssistantRow } from "./assistant-row.tsx";
import { GivenConsents } from "./given-consents.tsx";

/** The assistants of other makers that can answer in the vault's conversations. */
export function OutsideAssistants() {
  // An empty list counts as loaded, since an empty array is truthy: there are no rows then, but
  // the explanation and the consents still appear.
  const { data: assistants, error, refetch } = useOutsideAssistants();
  return (
    <SettingGroup
      title="Outside assistants"
      description="Coding assistants that you have on this computer can answer under Ask, with the subscription that you pay already. Choose them there where you choose a model."
    >
      {error && !assistants && (
        <Problem what="The outside assistants could not be listed." error={error} onRetry={refetch} />
      )}
      {!assistants && !error && <Skeleton className="h-28" />}
      {assistants?.map((instance) => (
        <AssistantRow key={instance.id} instance={instance} />
      ))}
      {assistants && (
        <div>
          <SettingRow
            label="What they see and do"
            hint={
              <>
                What the conversation may read, and no source that is closed to the assistant. They have its
                tools and none of their own, and you are asked before they change something.{" "}
                <a
                  href={hrefTo("/settings/assistant")}
                  className="text-text-link underline underline-offset-2"
                >
                  Choose the tools
                </a>
              </>
            }
          />
        </div>
      )}
      {assistants && <GivenConsents assistants={assistants} />}
    </SettingGroup>
  );
}
