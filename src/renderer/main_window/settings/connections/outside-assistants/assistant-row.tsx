/*
 * Shows one outside assistant as a switch with a status line, and below it the buttons to check it
 * again, to set it up and, where the obstacle names a page, to install it. The instance and its
 * fetched status give at most one obstacle, and the obstacle, the readiness or the query's error
 * becomes the text of the status line. Two mutations write back, one for a new check and one for
 * the enabled flag. Their failures become notifications, while a failed status query is told in
 * the row itself.
 */
import { useMutation } from "@tanstack/react-query";
import { useState } from "react";
import type { ProviderInstance } from "../../../../../../shared/external-agent/provider-instance.ts";
import { openAddress } from "../../../content/links/open-address.ts";
import { notify } from "../../../notifications/notify.ts";
import { describeReadiness } from "../../../outside-assistants/describe-readiness.ts";
import { findObstacle } from "../../../outside-assistants/find-obstacle.ts";
import {
  changeAssistant,
  checkAgain,
  useAssistantStatus,
} from "../../../outside-assistants/use-outside-assistants.ts";
import { Button } from "../../../primitives/button.tsx";
import { Switch } from "../../../primitives/switch.tsx";
import { explainBriefly } from "../../../problems/explain-problem.ts";
import { AssistantDialog } from "./assistant-dialog.tsx";

/** One assistant: whether it can answer, and what is missing. */
export function AssistantRow({ instance }: { readonly instance: ProviderInstance }) {
  const { id, displayName, enabled } = instance;
  const [isSetUp, setSetUp] = useState(false);
  const { data: status, error } = useAssistantStatus(id, enabled);
  // A switched-off assistant has no obstacle, even if a status is still at hand, so neither a
  // command nor an install button appears for it.
  const obstacle = enabled && status ? findObstacle(instance, status) : undefined;
  const checking = useMutation({
    mutationFn: () => checkAgain(id),
    onError: (failure) => notify("error", `${displayName} could not be examined. ${explainBriefly(failure)}`),
  });
  // While this runs, the switch shows the requested value from the mutation's variables and can't
  // be used. After a failure it falls back to the instance's own enabled flag.
  const switching = useMutation({
    mutationFn: (isOn: boolean) => changeAssistant(instance, { enabled: isOn }),
    onError: (failure) => notify("error", `The setting could not be changed. ${explainBriefly(failure)}`),
  });
  // With neither a status nor an error, the first answer is still outstanding. This can hold for a
  // switched-off assistant too, but there the hint reads "Switched off" and the buttons aren't
  // rendered.
  const isLooking = checking.isPending || (!status && !error);
  // An obstacle goes before the readiness, and a status at hand goes before an error from a later
  // fetch. The last branch always has an error to explain, since isLooking has already taken the
  // case where both are missing.
  const state = isLooking
    ? "Looking whether it can answer"
    : (obstacle?.text ?? (status ? describeReadiness(status) : explainBriefly(error)));
  return (
    <div>
      <Switch
        label={displayName}
        hint={<span role="status">{enabled ? state : "Switched off"}</span>}
        checked={switching.isPending ? switching.variables : enabled}
        disabled={switching.isPending}
        onChange={switching.mutate}
      />
      {!isLooking && obstacle?.command && <Command text={obstacle.command} />}
      {enabled && (
        <div className="mt-3 flex flex-wrap gap-2">
          <Button
            size="small"
            busy={isLooking}
            onClick={() => checking.mutate()}
            aria-label={`Check ${displayName} again`}
          >
            Check again
          </Button>
          <Button size="small" onClick={() => setSetUp(true)} aria-label={`Set up ${displayName}`}>
            Set up
          </Button>
          {obstacle?.page && <GetProgram name={displayName} page={obstacle.page} />}
        </div>
      )}
      {isSetUp && <AssistantDialog instance={instance} status={status} onClose={() => setSetUp(false)} />}
    </div>
  );
}

const Command = ({ text }: { readonly text: string }) => (
  <pre className="mt-2 rounded-md bg-surface-2 px-3 py-2 font-mono text-xs whitespace-pre-wrap select-text">
    {text}
  </pre>
);

const GetProgram = ({ name, page }: { readonly name: string; readonly page: string }) => (
  <Button size="small" kind="quiet" onClick={() => openAddress(page)}>
    How to install {name}
  </Button>
);
