import { expect, test } from 'vitest';
import { minimumWindowSize, visibleWindowBounds } from './window-bounds.ts';

const usual = { width: 1280, height: 860 };
const displays = [
  { x: 0, y: 0, width: 1920, height: 1040 },
  { x: -1600, y: 0, width: 1600, height: 900 },
];

test.for([
  ['as it was', { x: 30, y: 40, width: 1300, height: 900 }, { x: 30, y: 40, width: 1300, height: 900 }],
  ['too small', { x: 30, y: 40, width: 800, height: 600 }, { x: 30, y: 40, width: 1024, height: 700 }],
  [
    'on the second display',
    { x: -1500, y: 9, width: 1100, height: 800 },
    { x: -1500, y: 9, width: 1100, height: 800 },
  ],
  [
    'over both displays',
    { x: -1500, y: 9, width: 3300, height: 1000 },
    { x: -1500, y: 9, width: 3300, height: 1000 },
  ],
  ['almost out on the right', { x: 1870, y: 40, width: 1100, height: 800 }, usual],
  ['almost out at the bottom', { x: 30, y: 960, width: 1100, height: 800 }, usual],
  ['almost out at the top', { x: 30, y: -720, width: 1100, height: 800 }, usual],
  ['never saved', undefined, usual],
  ['damaged', { x: 30, y: null, width: 1300, height: 900 }, usual],
] as const)('a window that was left %s', ([, saved, expected]) => {
  expect(visibleWindowBounds(saved, displays)).toEqual(expected);
});

// 1366 x 768 pixels at 125 %, without the taskbar.
const laptop = { x: 0, y: 0, width: 1093, height: 566 };
const beside = { x: 1093, y: -300, width: 1920, height: 1040 };

test.for([
  ['for the first time', [laptop], undefined, { width: 1093, height: 566 }],
  ['for the first time on a larger display beside it', [beside, laptop], undefined, usual],
  ['as a larger display left it', [laptop], { x: -93, y: -147, width: 1280, height: 860 }, laptop],
  [
    'as it was, with only its height too much',
    [laptop],
    { x: 40, y: 9, width: 1024, height: 700 },
    { x: 40, y: 0, width: 1024, height: 566 },
  ],
  [
    'on the larger display, a corner of it on the small one',
    [laptop, beside],
    { x: 900, y: 0, width: 1500, height: 700 },
    { x: 900, y: 0, width: 1500, height: 700 },
  ],
] as const)('on a small laptop the window opens %s', ([, workAreas, saved, expected]) => {
  expect(visibleWindowBounds(saved, workAreas)).toEqual(expected);
  expect(minimumWindowSize(workAreas)).toEqual({ width: 1024, height: 566 });
});
