import type { ReactNode } from "react";
import { useStore } from "../../bridge/store.ts";
import { featureFlags } from "../../queries/feature-flags.ts";
import { FlagSwitch } from "../flag-switch.tsx";
import { ModelFile, type ModelFileProps } from "./model-file.tsx";
import { ModelSource } from "./model-source.tsx";

interface ModelInsideProps extends ModelFileProps {
  readonly flag: string;
  readonly label: string;
  readonly hint: ReactNode;
  /** By which such files are found on the internet. */
  readonly search: string;
}

/** A model that runs inside the application: whether it does, and from which file. */
export function ModelInside({ flag, label, hint, search, advice, ...file }: ModelInsideProps) {
  const isOn = useStore(featureFlags)[flag] === true;
  return (
    <div className="flex flex-col gap-4">
      <FlagSwitch flag={flag} label={label} hint={hint} />
      {isOn && (
        <ModelFile
          {...file}
          advice={
            <>
              {advice} <ModelSource search={search} />
            </>
          }
        />
      )}
    </div>
  );
}
