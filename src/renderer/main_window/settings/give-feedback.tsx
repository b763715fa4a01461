/*
 * Offers a button that opens the feedback form, provided that the main process says there is one.
 * Asking whether it exists and opening it are two separate requests, and only a failure of the
 * second is reported to the person.
 */
import { useMutation, useQuery } from "@tanstack/react-query";
import { NavigationIpcChannel } from "../../../../shared/channels/navigation.ts";
import { ask } from "../bridge/ask.ts";
import { notify } from "../notifications/notify.ts";
import { Button } from "../primitives/button.tsx";
import { explainBriefly } from "../problems/explain-problem.ts";
import { SettingRow } from "./setting-list.tsx";

/** Where there is a form for it. */
export function GiveFeedback() {
  const { data: isThere } = useQuery({
    queryKey: ["has-feedback"],
    queryFn: () => ask(NavigationIpcChannel.HAS_FEEDBACK),
  });
  const opening = useMutation({
    mutationFn: () => ask(NavigationIpcChannel.FEEDBACK_OPEN),
    onError: (error) => notify("error", `The form could not be opened. ${explainBriefly(error)}`),
  });
  // This also holds while the answer is on its way or could not be had, so the row never appears
  // first and vanishes later for want of a form.
  if (!isThere) return null;
  return (
    <SettingRow label="Feedback" hint="Tell us what you think, in a form on the internet.">
      <Button busy={opening.isPending} onClick={() => opening.mutate()}>
        Give feedback
      </Button>
    </SettingRow>
  );
}
