import { Switch } from "../../primitives/switch.tsx";
import { Problem } from "../../problems/problem.tsx";
import { InboxEntries } from "./inbox-entries.tsx";
import { InboxFolder } from "./inbox-folder.tsx";
import { useInbox, useInboxSettings } from "./use-inbox.ts";

/** The folder whose files are imported by themselves: whether it is on, where it is, and what became of the files. */
export function Inbox() {
  const { data: status, isError, error, refetch } = useInbox();
  const settings = useInboxSettings();
  if (isError) return <Problem what="The inbox could not be read." error={error} onRetry={() => refetch()} />;
  if (!status) return null;
  // Switching it on takes until the folder is followed.
  const wanted = settings.isPending ? settings.variables.enabled : undefined;
  const isOn = wanted ?? status.enabled;
  return (
    <section aria-labelledby="inbox" className="mb-9">
      <h2 id="inbox" className="mb-2 font-semibold">
        Inbox
      </h2>
      <Switch
        label="Import by itself what is put into a folder"
        hint="For files and packed exports, not for folders. Each is imported once, and stays where it is. What an export adds to an account that you have here goes into the same source."
        checked={isOn}
        onChange={(enabled) => settings.mutate({ enabled })}
      />
      {isOn && <InboxFolder {...status} onChange={settings.mutate} />}
      {isOn && <InboxEntries {...status} />}
    </section>
  );
}
