import { createContext, useContext } from 'react';

export const SettingsFeedbackContext = createContext<(text: string) => void>(() => {});

/** Says at the foot of the settings page how something went whose own place may be gone by then. */
export function useSettingsFeedback(): (text: string) => void {
  return useContext(SettingsFeedbackContext);
}
