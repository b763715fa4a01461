import { useMutation, useQuery } from "@tanstack/react-query";
import { Copy } from "lucide-react";
import {
  MCP_BRIDGE_FLAG,
  McpBridgeEventType,
  McpBridgeIpcChannel,
} from "../../../../../shared/channels/mcp-bridge.ts";
import { SettingsIpcChannel } from "../../../../../shared/channels/settings.ts";
import type { McpBridgeClient } from "../../../../../shared/mcp-bridge/bridge-status.ts";
import { ask } from "../../bridge/ask.ts";
import { type PushedEvent, usePushed } from "../../bridge/use-pushed.ts";
import { formatAgo } from "../../formats/times.ts";
import { notify } from "../../notifications/notify.ts";
import { Button } from "../../primitives/button.tsx";
import { Skeleton } from "../../primitives/skeleton.tsx";
import { Switch } from "../../primitives/switch.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { Problem } from "../../problems/problem.tsx";
import { useAccount } from "../../queries/account.ts";
import { SettingGroup, SettingRow } from "../setting-list.tsx";

const CHANGES = [
  McpBridgeEventType.SERVER_STARTED,
  McpBridgeEventType.SERVER_STOPPED,
  McpBridgeEventType.CONNECTION_OPENED,
  McpBridgeEventType.CONNECTION_CLOSED,
];
/** A program says only with its first question what it is called. */
const REFRESH_MS = 5000;

/** Programs on this computer that use the vault as one of their tools. */
export function AiPrograms() {
  const { id: userId } = useAccount().user;
  const status = useQuery({
    queryKey: ["mcp-bridge", "status"],
    queryFn: () => ask(McpBridgeIpcChannel.STATUS, {}),
    staleTime: 0,
    refetchInterval: REFRESH_MS,
  });
  const { data, error, refetch } = status;
  usePushed(CHANGES, () => void refetch());
  usePushed<PushedEvent<{ readonly message: string }>>(McpBridgeEventType.ERROR, ({ data: { message } }) => {
    if (data?.isRunning === false) notify("error", `AI programs can’t connect. ${message}`);
  });
  const change = useMutation({
    mutationFn: async (isOn: boolean) => {
      await ask(SettingsIpcChannel.SET_FEATURE_FLAG, { userId, flag: MCP_BRIDGE_FLAG, value: isOn });
      await ask(isOn ? McpBridgeIpcChannel.START : McpBridgeIpcChannel.STOP, {}).catch(async (refusal) => {
        // It may have begun or ended by itself.
        const { isRunning } = await ask(McpBridgeIpcChannel.STATUS, {});
        if (isRunning !== isOn) throw refusal;
      });
      await refetch();
    },
    onError: (cause) => notify("error", `The setting could not be changed. ${explainBriefly(cause)}`),
  });
  return (
    <SettingGroup
      title="AI programs"
      description="Claude Desktop, coding assistants and other programs on this computer can search the vault that is open, and list and read what is in your other vaults. They see what your own assistant may see, and you are asked before they change anything."
    >
      {error && !data && (
        <Problem
          what="The connection to AI programs could not be examined."
          error={error}
          onRetry={refetch}
        />
      )}
      {!data && !error && <Skeleton className="h-20" />}
      {data && (
        <div>
          <Switch
            label="Let AI programs use Kestrune"
            hint="While Kestrune runs. What a program reads, it may send to the service that it works with."
            checked={change.isPending ? change.variables : data.isRunning}
            disabled={change.isPending}
            onChange={change.mutate}
          />
        </div>
      )}
      {data?.isRunning && <Connected clients={data.clients} />}
      {data?.isRunning && <ProgramSettings />}
    </SettingGroup>
  );
}

const Connected = ({ clients }: { clients: readonly McpBridgeClient[] }) => (
  <SettingRow
    label="Connected now"
    hint={
      clients.length === 0
        ? "No program. One that was started while Kestrune was closed has to be started again."
        : undefined
    }
  >
    {clients.length > 0 && (
      <ul aria-label="Connected programs" className="text-right">
        {clients.map(({ connectionId, name, connectedAt, isRefused }) => (
          <li key={connectionId}>
            {name ?? "A program"}{" "}
            <span className="text-text-tertiary">
              {isRefused ? "has to be started again" : `since ${formatAgo(connectedAt)}`}
            </span>
          </li>
        ))}
      </ul>
    )}
  </SettingRow>
);

/** What a person gives a program so that it finds Kestrune. */
function ProgramSettings() {
  const { data: config } = useQuery({
    queryKey: ["mcp-bridge", "config"],
    queryFn: () => ask(McpBridgeIpcChannel.CONFIG, {}),
  });
  if (!config) return <Skeleton className="h-40" />;
  const text = JSON.stringify(config, null, 2);
  const copy = () =>
    navigator.clipboard.writeText(text).then(
      () => notify("success", "Copied. Paste it into the program’s settings."),
      () => notify("error", "This could not be copied. Select it and press Ctrl+C."),
    );
  return (
    <div>
      <SettingRow
        label="Connect a program"
        hint="In Claude Desktop, open Settings, Developer, Edit Config, and add this to the file. With a coding assistant, paste this into a conversation and ask it to add the MCP server. Then start the program again."
      >
        <Button icon={Copy} onClick={copy}>
          Copy
        </Button>
      </SettingRow>
      <pre className="mt-3 rounded-md bg-surface-2 px-3 py-2.5 font-mono text-xs break-all whitespace-pre-wrap">
        {text}
      </pre>
    </div>
  );
}
