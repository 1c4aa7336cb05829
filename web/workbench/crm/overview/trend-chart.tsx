import type { KeyboardEvent } from 'react';
import { shanghaiDate, type TrendFigures } from '../../../../shared/crm/crm-overview.ts';
import { rangeText } from '../overview-filter.ts';
import styles from './overview.module.css';

type Week = TrendFigures['weeks'][number];

const BASE = 125;
const HEIGHT = 95;

interface OverviewTrendProps {
  weeks: readonly Week[];
  /** Opens the customers who were followed up in the week. */
  onWeek: (week: Week) => void;
}

/** Eight weeks of customers who were written to, and who wrote. */
export function OverviewTrend({ weeks, onWeek }: OverviewTrendProps) {
  const most = Math.max(1, ...weeks.flatMap(({ followed, replied }) => [followed, replied]));
  const points = weeks.map((week, index) => {
    const { range, followed, replied } = week;
    const y = (count: number) => BASE - (count / most) * HEIGHT;
    return {
      week,
      x: 34 + 68 * index,
      followed: { count: followed, y: y(followed) },
      replied: { count: replied, y: y(replied) },
      days: rangeText(range),
    };
  });
  const line = (series: 'followed' | 'replied') =>
    points.map((point) => `${point.x},${point[series].y}`).join(' ');
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset can't stand in a drawing.
    <svg
      className={styles.trend}
      viewBox="0 0 545 163"
      role="group"
      aria-label="最近八周已跟进与有回复客户趋势"
    >
      <path d={`M24 ${BASE}H527`} className={styles.base} />
      <polyline className={styles.followed} points={line('followed')} />
      <polyline className={styles.replied} points={line('replied')} />
      {points.map(({ week, x, followed, replied, days }) => (
        <g key={days}>
          <circle className={styles.replied} cx={x} cy={replied.y} r="4">
            <title>{`${days} · 有回复 ${replied.count} 位客户（收到消息的去重客户）`}</title>
          </circle>
          <text x={x} y={replied.y + 19}>
            {replied.count}
          </text>
          {/* biome-ignore lint/a11y/useSemanticElements: a button can't stand in a drawing. */}
          <circle
            className={styles.followed}
            cx={x}
            cy={followed.y}
            r="4"
            role="button"
            tabIndex={0}
            aria-label={`${days} · 已跟进 ${followed.count} 位客户`}
            onClick={() => onWeek(week)}
            onKeyDown={(event) => pressed(event) && onWeek(week)}
          >
            <title>{`${days} · 已跟进 ${followed.count} 位客户`}</title>
          </circle>
          <text x={x} y={followed.y - 10}>
            {followed.count}
          </text>
          <text x={x} y="155">
            {weekStart(week).slice(5)}
          </text>
        </g>
      ))}
    </svg>
  );
}

export const weekStart = ({ range }: Week) => shanghaiDate(range.start);

function pressed(event: KeyboardEvent): boolean {
  const isPress = event.key === 'Enter' || event.key === ' ';
  // The blank would scroll the page.
  if (isPress) event.preventDefault();
  return isPress;
}
