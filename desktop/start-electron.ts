import { startDesktop } from './desktop-program.ts';
import { electronPlatform } from './platform/electron.ts';

startDesktop(electronPlatform);
