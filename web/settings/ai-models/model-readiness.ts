import { createContext, useContext } from 'react';

/** Whether there is a language model to ask, and the ways to get one. */
interface ModelReadiness {
  /** The owner's default model can be used. */
  ready: boolean;
  loaded: boolean;
  /** The default model. */
  providerId: string | undefined;
  translationProviderId: string | undefined;
  /** Whether to offer the setup of a first model, until the user puts that off. */
  showBanner: boolean;
  skip: () => void;
  /** Shows the models in the settings. */
  open: () => void;
  /** Opens the setup of a new model over whatever is shown. */
  add: () => void;
}

export const ModelReadinessContext = createContext<ModelReadiness>({
  ready: false,
  loaded: false,
  providerId: undefined,
  translationProviderId: undefined,
  showBanner: false,
  skip() {},
  open() {},
  add() {},
});

export function useModelReadiness(): ModelReadiness {
  return useContext(ModelReadinessContext);
}
