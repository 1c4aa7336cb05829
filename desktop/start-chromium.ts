import { startDesktop } from './desktop-program.ts';
import { chromiumPlatform } from './platform/chromium.ts';

const { CHROMIUM = 'chromium', DESKTOP_APPDATA = '', DESKTOP_HAND = '' } = process.env;

startDesktop(
  chromiumPlatform({ chromium: CHROMIUM, appDataFolder: DESKTOP_APPDATA, handAddress: DESKTOP_HAND }),
);
