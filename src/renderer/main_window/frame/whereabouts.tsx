import { CloudUpload, HardDrive } from "lucide-react";
import { useEffect, useState } from "react";
import { AgentRendererChannel } from "../../../../shared/channels/agent.ts";
import { EmbeddingEventType } from "../../../../shared/channels/embeddings.ts";
import { LinkPreviewRendererChannel, type SiteAsked } from "../../../../shared/channels/link-previews.ts";
import { McpBridgeEventType, type VaultReading } from "../../../../shared/channels/mcp-bridge.ts";
import { useQuietJobs } from "../activity/jobs/use-quiet-jobs.ts";
import { useOutsideReceivers } from "../ask/live/use-live-answers.ts";
import { useStore } from "../bridge/store.ts";
import { type PushedEvent, usePushed } from "../bridge/use-pushed.ts";
import { findCloudService } from "../meaning/cloud-services.ts";
import { useCoverage } from "../meaning/use-coverage.ts";
import { nameProvider } from "../models/model-menu-options.ts";
import { cx } from "../primitives/cx.ts";
import { featureFlags } from "../queries/feature-flags.ts";
import { useVault } from "../queries/vault-context.ts";
import { hrefTo } from "../routing/route.ts";
import { useTerminalStatus } from "../settings/connections/telegram/use-terminal-status.ts";

/** Where the user's records are, and where they go whenever some leave the computer. */
export function Whereabouts() {
  const { dataPath } = useVault();
  const receiver = useReceiver();
  const Icon = receiver ? CloudUpload : HardDrive;
  return (
    <a
      href={hrefTo(receiver?.page ?? "/vaults")}
      className={cx(
        "flex items-center gap-1.5 rounded whitespace-nowrap hover:text-text-primary",
        receiver ? "shrink-0 text-text-primary" : "min-w-0",
      )}
    >
      <Icon aria-hidden className="size-3.5 shrink-0" />
      <span className="truncate" title={receiver ? undefined : dataPath}>
        {receiver ? `${receiver.gets ?? "Texts go to"} ${receiver.name}` : "On this computer"}
      </span>
    </a>
  );
}

interface Receiver {
  readonly name: string;
  /** What leaves the computer, unless it is texts. */
  readonly gets?: string;
  /** Where one decides about that. */
  readonly page: string;
}

const MEANING = "/settings/meaning";
const CONNECTIONS = "/settings/connections";
/** Whatever its owner asks it leaves the computer. */
const TELEGRAM: Receiver = { gets: "Connected to", name: "Telegram", page: CONNECTIONS };
/** A web page may take that long to come. */
const SHOWN_MS = 4_500;

/** Who gets texts just now, or has got a question or a search a moment ago. */
function useReceiver(): Receiver | undefined {
  const latest = useLatestReceiver();
  const outside = useOutsideReceivers();
  const flags = useStore(featureFlags);
  const isReading = useQuietJobs().some(
    ({ augmentationType, status }) => augmentationType === "embedding" && status === "running",
  );
  const mayLeave = isReading && flags["embedding-enabled"] === true && !flags["local-embedding-enabled"];
  const { data: coverage } = useCoverage({ enabled: mayLeave });
  const { data: bot } = useTerminalStatus();
  if (outside) return { name: outside, page: CONNECTIONS };
  if (!mayLeave) return latest ?? (bot?.status === "connected" ? TELEGRAM : undefined);
  // Until it is known, it must not seem as if nothing left.
  return { name: findCloudService(coverage?.model?.provider)?.maker ?? "the internet", page: MEANING };
}

function useLatestReceiver(): Receiver | undefined {
  const [sent, setSent] = useState<Receiver>();
  usePushed<PushedEvent<{ readonly provider: string }>>(EmbeddingEventType.SEARCH_SENT, ({ data }) =>
    setSent({ name: findCloudService(data.provider)?.maker ?? "the internet", page: MEANING }),
  );
  usePushed<PushedEvent<{ readonly provider: string }>>(AgentRendererChannel.TEXTS_SENT, ({ data }) =>
    setSent({ name: nameProvider(data.provider), page: "/settings/models" }),
  );
  usePushed<PushedEvent<SiteAsked>>(LinkPreviewRendererChannel.SITE_ASKED, ({ data }) =>
    setSent({ gets: "Fetching a page from", name: data.host, page: "/settings/data" }),
  );
  usePushed<PushedEvent<VaultReading>>(McpBridgeEventType.VAULT_READ, ({ data }) =>
    setSent({ gets: "Read by", name: data.program ?? "an AI program", page: CONNECTIONS }),
  );
  useEffect(() => {
    const timer = sent && setTimeout(() => setSent(undefined), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [sent]);
  return sent;
}
