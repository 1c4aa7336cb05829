/*
 * Works out which colours the page wears and keeps the choice in React state, in browser storage
 * and in the account's settings. Before React draws, the stored value alone decides; afterwards
 * the provider weighs it against the account's value and a fresh choice, and writes the result to
 * the root element. A choice applies at once, goes to storage and is sent to the server, and it
 * outranks the account's value until the save succeeds. An account value that arrives is copied
 * into storage, and other tabs hear of the change through the storage event.
 */
import { useMutation, useQuery } from '@tanstack/react-query';
import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useLayoutEffect,
  useState,
  useSyncExternalStore,
} from 'react';
import type { ThemePreference } from '../../shared/settings/workbench-settings.ts';
import { apiClient } from '../api/api-client.ts';
import { queryClient } from '../api/query-client.ts';
import { queryKeys } from '../api/query-keys.ts';
import { queries } from '../api/query-table.ts';
import { readStored, writeStored } from '../browser-storage.ts';

type Theme = Exclude<ThemePreference, 'system'>;

interface Appearance {
  preference: ThemePreference;
  /** What "system" means right now. */
  resolved: Theme;
  saving: boolean;
  loading: boolean;
  feedback: string;
  /** Empty when all is well. */
  error: string;
  choose: (preference: ThemePreference) => void;
  retry: () => void;
}

const storageKey = 'vorn-connect.appearance';
const defaultPreference: ThemePreference = 'dark-navigation';
const preferences: readonly string[] = ['system', 'light', 'dark-navigation'] satisfies ThemePreference[];
const darkSystem = window.matchMedia('(prefers-color-scheme: dark)');

function storedPreference(): ThemePreference | undefined {
  const stored = readStored(storageKey);
  // Storage can hold any text, so a value outside the three known names counts as no choice
  // instead of reaching the page.
  return preferences.includes(stored ?? '') ? (stored as ThemePreference) : undefined;
}

function resolve(preference: ThemePreference): Theme {
  if (preference !== 'system') return preference;
  return darkSystem.matches ? 'dark-navigation' : 'light';
}

function apply(preference: ThemePreference): void {
  const theme = resolve(preference);
  const { dataset } = document.documentElement;
  dataset.colorTheme = theme;
  dataset.themePreference = preference;
  const frameColour = theme === 'light' ? '#FFFFFF' : '#112D50';
  document.querySelector('meta[name="theme-color"]')?.setAttribute('content', frameColour);
}

/** Gives the page its colours before anything is drawn. */
export function applyStoredAppearance(): void {
  apply(storedPreference() ?? defaultPreference);
}

const AppearanceContext = createContext<Appearance | undefined>(undefined);

export function useAppearance(): Appearance {
  const appearance = useContext(AppearanceContext);
  if (!appearance) throw new Error('AppearanceProvider is required');
  return appearance;
}

/** Keeps the colours that the user chose, here and on every computer where the account is used. */
export function AppearanceProvider({ children }: { children: ReactNode }) {
  const settings = useQuery(queries.workbenchSettings);
  const [stored, setStored] = useState(storedPreference);
  const [isStorageRefused, setIsStorageRefused] = useState(false);
  /** Chosen here and not yet saved for the account. */
  const [chosen, setChosen] = useState<ThemePreference>();
  const save = useMutation({
    mutationFn: apiClient.saveAppearance,
    onSuccess: (saved) => {
      // The cache gets the new settings before `chosen` is cleared. The other way round, the
      // account's old value could show through for a moment.
      queryClient.setQueryData(queryKeys.workbenchSettings, saved);
      setChosen(undefined);
    },
  });

  const accountPreference = settings.data?.appearance ?? undefined;
  // The first value that is set wins: with nothing chosen, "light" in the account and "system" in
  // storage, the result is "light".
  const preference = chosen ?? accountPreference ?? stored ?? defaultPreference;
  // The snapshot is a plain string, so a change of the system redraws the provider just when the
  // outcome differs. With "light" preferred it stays "light"; with "system" it turns from "light"
  // to "dark-navigation".
  const resolved = useSyncExternalStore(onSystemTheme, () => resolve(preference));

  // Also when the system turns dark or light, if the user follows it.
  useLayoutEffect(() => apply(preference), [preference, resolved]);

  function keep(next: ThemePreference) {
    // The state below is set even if the browser refuses to store, so the choice still holds until
    // the page is loaded anew.
    setIsStorageRefused(!writeStored(storageKey, next));
    setStored(next);
  }

  useEffect(() => {
    // While a choice waits to be saved, the account still reports the older value, which would
    // overwrite the new one in storage.
    if (accountPreference && !chosen) keep(accountPreference);
  }, [accountPreference, chosen]);

  useEffect(() => {
    function readAgain({ key }: StorageEvent) {
      // The browser sends this event to the other tabs, not to the one that wrote. A null key
      // means that the whole storage was cleared, which concerns this entry too.
      if (key !== storageKey && key !== null) return;
      setStored(storedPreference());
      queryClient.invalidateQueries({ queryKey: queryKeys.workbenchSettings });
    }
    window.addEventListener('storage', readAgain);
    return () => window.removeEventListener('storage', readAgain);
  }, []);

  function choose(next: ThemePreference) {
    setChosen(next);
    keep(next);
    save.mutate(next);
  }

  const appearance: Appearance = {
    preference,
    resolved,
    saving: save.isPending,
    loading: settings.isPending,
    feedback: feedback(save.status) + (isStorageRefused ? ' 浏览器未允许本地存储。' : ''),
    error: errorText(save.isError, settings.isError),
    choose,
    // After a failed save `chosen` is still set, so `preference` is what the user picked, and that
    // is sent again. Otherwise the settings are read again.
    retry: () => (save.isError ? save.mutate(preference) : settings.refetch()),
  };
  return <AppearanceContext value={appearance}>{children}</AppearanceContext>;
}

function onSystemTheme(onChange: () => void): () => void {
  darkSystem.addEventListener('change', onChange);
  return () => darkSystem.removeEventListener('change', onChange);
}

function feedback(saving: 'idle' | 'pending' | 'success' | 'error'): string {
  if (saving === 'pending') return '正在同步到账号…';
  if (saving === 'success') return '已保存到账号，下次登录会保持一致。';
  return '选择后立即生效，并同步到当前登录账号。';
}

function errorText(isUnsaved: boolean, isUnread: boolean): string {
  // A failed save is told before a failed read, in the same order in which `retry` picks what to
  // repeat.
  if (isUnsaved) return '本机已应用，账号同步失败，请重试。';
  return isUnread ? '暂时无法读取账号偏好，已使用本机设置。' : '';
}
