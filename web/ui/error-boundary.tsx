import { TriangleAlert } from 'lucide-react';
import { Component, createContext, type ReactNode } from 'react';
import { Button } from './button.tsx';
import { EmptyState } from './placeholders.tsx';

/** How often the user has asked for what stands here to be drawn anew. */
export const AttemptContext = createContext(0);

interface ErrorBoundaryProps {
  title: string;
  description: string;
  onError?: () => void;
  children: ReactNode;
}

/** Keeps a fault in one part of the page from taking the rest with it, and offers to draw the part anew. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, { hasFailed: boolean; attempt: number }> {
  override state = { hasFailed: false, attempt: 0 };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch() {
    this.props.onError?.();
  }

  override render() {
    const { title, description, children } = this.props;
    const { hasFailed, attempt } = this.state;
    if (!hasFailed) return <AttemptContext value={attempt}>{children}</AttemptContext>;
    const drawAnew = async () => {
      // An update of the program took away the code that this page asks for: only the page of today finds its own.
      if (attempt > 0 && (await isServed())) location.reload();
      else this.setState({ hasFailed: false, attempt: attempt + 1 });
    };
    return (
      <div role="alert">
        <EmptyState
          icon={<TriangleAlert size={24} />}
          title={title}
          description={description}
          action={<Button onClick={drawAnew}>重新加载</Button>}
        />
      </div>
    );
  }
}

/** Reloaded while the program is stopped, the page would be gone. */
async function isServed(): Promise<boolean> {
  try {
    return (await fetch(location.href, { method: 'HEAD' })).ok;
  } catch {
    return false;
  }
}
