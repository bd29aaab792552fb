-- Whoever filters a view has the filter tried only on rows that the view shows them. Without this, Postgres may try it on other rows first, and an error
-- that it meets there tells what they say.
alter view rn_delivery_queue_lines set (security_barrier = true);
alter view rn_pull_queue set (security_barrier = true);
alter view rn_pull_queue_lines set (security_barrier = true);
