import { CloudUpload, HardDrive } from "lucide-react";
import { useEffect, useState } from "react";
import { EmbeddingEventType } from "../../../../shared/channels/embeddings.ts";
import { useQuietJobs } from "../activity/jobs/use-quiet-jobs.ts";
import { useStore } from "../bridge/store.ts";
import { type PushedEvent, usePushed } from "../bridge/use-pushed.ts";
import { findCloudService } from "../meaning/cloud-services.ts";
import { useCoverage } from "../meaning/use-coverage.ts";
import { cx } from "../primitives/cx.ts";
import { featureFlags } from "../queries/feature-flags.ts";
import { useVault } from "../queries/vault-context.ts";
import { hrefTo } from "../routing/route.ts";

/** Where the user's records are, and where they go whenever some leave the computer. */
export function Whereabouts() {
  const { dataPath } = useVault();
  const receiver = useReceiver();
  const Icon = receiver ? CloudUpload : HardDrive;
  return (
    <a
      href={hrefTo(receiver ? "/settings/meaning" : "/vaults")}
      className={cx(
        "flex items-center gap-1.5 rounded whitespace-nowrap hover:text-text-primary",
        receiver ? "shrink-0 text-text-primary" : "min-w-0",
      )}
    >
      <Icon aria-hidden className="size-3.5 shrink-0" />
      <span className="truncate" title={receiver ? undefined : dataPath}>
        {receiver ? `Texts go to ${receiver}` : "On this computer"}
      </span>
    </a>
  );
}

const SHOWN_MS = 3_000;

/** Who gets texts just now, or has got a search a moment ago. */
function useReceiver(): string | undefined {
  const searched = useSearchReceiver();
  const flags = useStore(featureFlags);
  const isReading = useQuietJobs().some(
    ({ augmentationType, status }) => augmentationType === "embedding" && status === "running",
  );
  const mayLeave = isReading && flags["embedding-enabled"] === true && !flags["local-embedding-enabled"];
  const { data: coverage } = useCoverage({ enabled: mayLeave });
  if (!mayLeave) return searched;
  // Until it is known, it must not seem as if nothing left.
  return findCloudService(coverage?.model?.provider)?.maker ?? "the internet";
}

function useSearchReceiver(): string | undefined {
  const [sent, setSent] = useState<{ readonly to: string }>();
  usePushed<PushedEvent<{ readonly provider: string }>>(EmbeddingEventType.SEARCH_SENT, ({ data }) =>
    setSent({ to: findCloudService(data.provider)?.maker ?? "the internet" }),
  );
  useEffect(() => {
    const timer = sent && setTimeout(() => setSent(undefined), SHOWN_MS);
    return () => clearTimeout(timer);
  }, [sent]);
  return sent?.to;
}
