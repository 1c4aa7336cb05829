import { useState } from 'react';
import type { ThemePreference } from '../../shared/settings/workbench-settings.ts';
import { setLoginAnimation, useLoginAnimation } from '../accounts/login-animation.ts';
import { useAppearance } from '../shell/appearance.tsx';
import { Button } from '../ui/button.tsx';
import { Card, CardBody } from '../ui/card.tsx';
import { Choices } from '../ui/check.tsx';
import { AlertLine, StatusLine } from '../ui/notes.tsx';
import { ToggleRow } from '../ui/toggle-row.tsx';
import styles from './appearance-card.module.css';

const themes: { value: ThemePreference; label: string; note: string }[] = [
  { value: 'system', label: '跟随系统', note: '随系统实时切换' },
  { value: 'light', label: '浅色', note: '白色导航与浅灰聊天画布' },
  { value: 'dark-navigation', label: '深色导航', note: '深蓝导航与浅色画布' },
];

export function AppearanceCard() {
  const { preference, resolved, saving, loading, feedback, error, choose, retry } = useAppearance();
  const isAnimated = useLoginAnimation();
  const [isRefused, setIsRefused] = useState(false);

  return (
    <Card title="主题" note="仅切换颜色，保留熟悉的布局与操作。深色导航保留浅色聊天画布。">
      <CardBody>
        <Choices
          label="主题"
          value={preference}
          onChange={choose}
          disabled={saving || loading}
          options={themes.map((theme) => ({ ...theme, picture: <ThemePicture theme={theme.value} /> }))}
        />
        <p className="soft">
          当前显示：{resolved === 'light' ? '浅色' : '深色导航'}。打印与客户单据始终为浅色。
        </p>
        <StatusLine busy={saving}>{feedback}</StatusLine>
        {error && (
          <div className="spread">
            <AlertLine>{error}</AlertLine>
            <Button size="small" onClick={retry}>
              重试同步
            </Button>
          </div>
        )}
        <div>
          <ToggleRow
            label="登录页动画"
            checked={isAnimated}
            onChange={(isOn) => setIsRefused(!setLoginAnimation(isOn))}
          />
          <p className="note">关闭后显示静止首帧。系统开启“减少动态效果”时也会暂停。</p>
        </div>
        {isRefused && <AlertLine>无法保存，请检查本机存储是否可用</AlertLine>}
      </CardBody>
    </Card>
  );
}

/** The frame of the program in the colours of the theme; "system" shows both. */
function ThemePicture({ theme }: { theme: ThemePreference }) {
  const shown = theme === 'system' ? ['light', 'dark-navigation'] : [theme];
  return (
    <span className={styles.picture} aria-hidden="true">
      {shown.map((colours) => (
        <span key={colours} className={styles.frame} data-dark={colours !== 'light' || undefined}>
          <span className={styles.navigation} />
          <span className={styles.list} />
          <span className={styles.canvas} />
        </span>
      ))}
    </span>
  );
}
