/*
 * Renders its children until one of them throws while rendering, then replaces them with a panel
 * that shows the error text and a retry button.
 */
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { Button, EmptyState, ErrorIcon, errorMessageOf } from '../../kit';

/** The error panel of a page that throws while rendering; each page has its own boundary. */
export class ErrorBoundary extends Component<{ children: ReactNode }, { message?: string }> {
  override state: { message?: string } = {};

  static getDerivedStateFromError(error: unknown) {
    return { message: errorMessageOf(error, '当前页面暂时无法加载，请稍后重试') };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('ErrorBoundary caught an error:', error, componentStack);
  }

  override render() {
    // An empty message counts as no error, so the panel shows for non-empty text only. The retry
    // button sets the message back to undefined, and the children are then mounted afresh.
    if (!this.state.message) return this.props.children;
    return (
      <EmptyState
        role="alert"
        icon={<ErrorIcon />}
        title="页面出错了"
        description={this.state.message}
        action={
          <Button variant="contained" onClick={() => this.setState({ message: undefined })}>
            重试
          </Button>
        }
        sx={{ maxWidth: 520, minHeight: '100%', mx: 'auto' }}
      />
    );
  }
}
