import type { ReactNode } from "react";
import { useStore } from "../../bridge/store.ts";
import { useAccount } from "../../queries/account.ts";
import { featureFlags } from "../../queries/feature-flags.ts";
import { useRoute } from "../../routing/route.ts";
import { FlagSwitch } from "../flag-switch.tsx";
import { WayBack } from "../way-back.tsx";
import { ModelFile, type ModelFileProps } from "./model-file.tsx";
import { ModelSource } from "./model-source.tsx";
import { switchModelOn } from "./switch-model-on.ts";

interface ModelInsideProps extends Omit<ModelFileProps, "isWanted" | "onChosen"> {
  readonly flag: string;
  readonly label: string;
  readonly hint: ReactNode;
  /** By which such files are found on the internet. */
  readonly search: string;
  /** As links name it that lead to the choice of the file. */
  readonly field?: string;
}

/** A model that runs inside the application: whether it does, and from which file. */
export function ModelInside({ flag, label, hint, search, advice, field, ...file }: ModelInsideProps) {
  const { id: userId } = useAccount().user;
  const isOn = useStore(featureFlags)[flag] === true;
  const { field: wanted } = useRoute().params;
  const isWanted = wanted !== undefined && wanted === field;
  return (
    <div className="flex flex-col gap-4">
      <FlagSwitch flag={flag} label={label} hint={hint} />
      {(isOn || isWanted) && (
        <ModelFile
          {...file}
          advice={
            <>
              {advice} <ModelSource search={search} />
            </>
          }
          isWanted={isWanted}
          onChosen={async () => isOn || switchModelOn(userId, flag)}
        />
      )}
      {isWanted && <WayBack field={wanted} />}
    </div>
  );
}
