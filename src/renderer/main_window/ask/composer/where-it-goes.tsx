import { CloudUpload, HardDrive } from "lucide-react";
import type { CatalogModel } from "../../../../../shared/models/catalog-model.ts";
import { useStore } from "../../bridge/store.ts";
import { findCloudService } from "../../meaning/cloud-services.ts";
import { useCoverage } from "../../meaning/use-coverage.ts";
import { modelMenuOptions } from "../../models/model-menu-options.ts";
import { findMaker } from "../../outside-assistants/makers.ts";
import { featureFlags } from "../../queries/feature-flags.ts";

/** Whether what is written leaves the computer, and to whom: said before it does. */
export function WhereItGoes({ model }: { readonly model: CatalogModel }) {
  const place = modelMenuOptions([model])[0]?.place;
  const searcher = useSearcher();
  if (place?.isLocal && !searcher) {
    return (
      <Line icon={HardDrive} title="The model runs here, and nothing is sent anywhere.">
        Stays on this computer
      </Line>
    );
  }
  const maker = findMaker(model);
  const receiver = place?.isLocal ? undefined : (maker?.name ?? place?.name ?? "the internet");
  return (
    <Line
      icon={CloudUpload}
      title="With what you attach, and with what the assistant reads in your vault for the answer."
    >
      {receiver ? `Goes to ${receiver}` : "The answer is written here"}
      {maker && ` through ${maker.program}`}
      {searcher && searcher !== receiver && `, searches by meaning go to ${searcher}`}
    </Line>
  );
}

interface LineProps {
  readonly icon: typeof HardDrive;
  readonly title: string;
  readonly children: React.ReactNode;
}

const Line = ({ icon: Icon, title, children }: LineProps) => (
  <p title={title} className="flex items-center gap-1.5">
    <Icon aria-hidden className="size-3.5 shrink-0" />
    <span>{children}</span>
  </p>
);

/** Whoever reads the texts for the search by meaning gets what is searched for as well. */
function useSearcher(): string | undefined {
  const flags = useStore(featureFlags);
  const isOutside = flags["embedding-enabled"] === true && !flags["local-embedding-enabled"];
  const { data } = useCoverage({ enabled: isOutside });
  return isOutside ? findCloudService(data?.model?.provider)?.name : undefined;
}
