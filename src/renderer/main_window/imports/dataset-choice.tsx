import { RadioGroup } from "radix-ui";
import type { ServiceDataset } from "../../../../shared/datasources/datasource-descriptor.ts";
import { ChoiceCard } from "./choice-card.tsx";
import { changeDraft } from "./import-draft.ts";

interface DatasetChoiceProps {
  readonly datasets: readonly ServiceDataset[];
  readonly chosen: ServiceDataset;
}

/** What is to be fetched from a service that has several things to offer. */
export const DatasetChoice = ({ datasets, chosen }: DatasetChoiceProps) => (
  <div className="flex flex-col gap-2">
    <h2 id="dataset" className="font-medium">
      What should be fetched?
    </h2>
    <RadioGroup.Root
      aria-labelledby="dataset"
      value={chosen.id}
      // The sources that could be updated are others, too.
      onValueChange={(dataset) => changeDraft({ dataset, target: undefined })}
      className="grid gap-2 sm:grid-cols-2"
    >
      {datasets.map(({ id, name, brings }) => (
        <ChoiceCard key={id} value={id} label={name} hint={brings} />
      ))}
    </RadioGroup.Root>
  </div>
);
